#include "wiring/runtime.h"

#include "runtime/local.h"
#include "runtime/node/home.h"

namespace wiring {
namespace {

Result<void> apply(const Servers& servers, std::string_view protocol, std::int64_t inboundId) {
  const auto found = std::ranges::find(servers.All, protocol, &runtime::ProtocolSync::Protocol);
  return found == servers.All.end() ? Fail("no server speaks {}", protocol) : (*found)->Apply(inboundId);
}

}  // namespace

Runtime::Runtime(Storage& storage, Servers& servers, Core& core, Outside& outside)
    : NodeMtls(storage.Settings, storage.Writer),
      Leadership(storage.Database, storage.Writer, runtime::HomeIn(storage.Environment.GetDBFolderPath())),
      NodeTransport(
          {.Http = outside.Http,
           .Codec = storage.Codec,
           .ClientCertificate = [this] { return NodeMtls.EnsureMasterClientCert(); },
           .ProxyUrl = [&outside](std::int64_t id) { return outside.Egress.NodeEgressProxyURL(id); }}),
      Router(storage.Database,
             std::make_shared<runtime::Local>(core.Xray, std::bind_front(apply, std::cref(servers))),
             &NodeTransport, &Leadership),
      NodeResets(storage.Database, storage.Writer, Router, storage.Now) {}

}  // namespace wiring
