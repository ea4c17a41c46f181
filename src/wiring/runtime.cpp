#include "wiring/runtime.h"

#include "runtime/local.h"

namespace wiring {
namespace {

runtime::ProtocolServers protocolServers(Servers& servers) {
  return {.Mtproto = [&servers](std::int64_t id) { return servers.MtprotoSync.Apply(id); },
          .AmneziaWG = [&servers](std::int64_t id) { return servers.AmneziaWGSync.Apply(id); },
          .Tuic = [&servers](std::int64_t id) { return servers.TuicSync.Apply(id); }};
}

}  // namespace

Runtime::Runtime(Storage& storage, Servers& servers, Core& core, Outside& outside)
    : NodeMtls(storage.Settings, storage.Writer),
      NodeTransport(
          {.Http = outside.Http,
           .Codec = storage.Codec,
           .ClientCertificate = [this] { return NodeMtls.EnsureMasterClientCert(); },
           .ProxyUrl = [&outside](std::int64_t id) { return outside.Egress.NodeEgressProxyURL(id); }}),
      Router(storage.Database, std::make_shared<runtime::Local>(core.Xray, protocolServers(servers)),
             &NodeTransport),
      NodeResets(storage.Database, storage.Writer, Router) {}

}  // namespace wiring
