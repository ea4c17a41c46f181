// What a node can serve, and which of its inbounds this panel manages.
#pragma once

#include "store/writer.h"

namespace store {

Result<std::vector<std::int64_t>> GetNodeIds(db::Handle& handle);  // ascending

Result<void> CheckNodeCanHostProtocol(db::Handle& handle, std::int64_t nodeId, const std::string& protocol);

// A node may share only selected inbounds: one that this panel puts there is among them.
Result<void> EnsureInboundTagAllowed(Write& write, std::int64_t nodeId, const std::string& tag);

}  // namespace store
