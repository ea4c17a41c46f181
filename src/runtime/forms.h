// What a runtime gets of a stored inbound, which stays as it is.
#pragma once

#include "db/handle.h"
#include "model/inbounds/inbound.h"

namespace runtime {

// For a node: with the inbound's fallbacks, which have a table of their own.
Result<Inbound> BuildInboundForNodePush(db::Handle& handle, const Inbound& inbound);

// For this panel's core and protocol servers: also without the clients that may not connect, and without
// flows that the inbound can't carry. TUIC clients bring the id of their traffic row.
Result<Inbound> BuildInboundForLocalRuntime(db::Handle& handle, const Inbound& inbound);

}  // namespace runtime
