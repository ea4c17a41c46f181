#include "wiring/runtime.h"

#include "runtime/local.h"

namespace wiring {

Runtime::Runtime(Storage& storage, Core& core, Outside& outside)
    : NodeMtls(storage.Settings, storage.Writer),
      NodeTransport(
          {.Http = outside.Http,
           .Codec = storage.Codec,
           .ClientCertificate = [this] { return NodeMtls.EnsureMasterClientCert(); },
           .ProxyUrl = [&outside](std::int64_t id) { return outside.Egress.NodeEgressProxyURL(id); }}),
      Router(storage.Database, std::make_shared<runtime::Local>(core.Xray, runtime::ProtocolServers()),
             &NodeTransport),
      NodeResets(storage.Database, storage.Writer, Router) {}

}  // namespace wiring
