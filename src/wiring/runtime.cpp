#include "wiring/runtime.h"

#include "runtime/local.h"

namespace wiring {

Runtime::Runtime(Storage& storage, Core& core)
    : Router(storage.Database, std::make_shared<runtime::Local>(core.Xray, runtime::ProtocolServers())) {}

}  // namespace wiring
