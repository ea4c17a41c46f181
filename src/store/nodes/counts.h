// How many inbounds and clients each node has.
#pragma once

#include <map>

#include "base/time/time.h"
#include "db/handle.h"

namespace store {

// A client on several inbounds of one panel counts once. Each is depleted, disabled or active.
struct NodeCounts {
  std::int64_t Inbounds = 0;
  std::int64_t Depleted = 0;  // expired, or without traffic left
  std::int64_t Disabled = 0;
  std::int64_t Active = 0;
};

using NodeCountsByKey = std::map<std::string, NodeCounts>;

// Counts what this panel stores for its own nodes, by NodeKey (model/node.h).
Result<NodeCountsByKey> CountByNode(db::Handle& handle, UnixMs now);

// Counts by the panel that an inbound comes from, which may be a node of a node. The key is that panel's
// GUID; it is `ownGuid` for an inbound of this panel, and the NodeKey for a node whose GUID is missing or
// `ambiguous`. Clients of this panel's own inbounds are not counted.
Result<NodeCountsByKey> CountByPanel(db::Handle& handle, const std::string& ownGuid,
                                     const std::vector<std::string>& ambiguous, UnixMs now);

}  // namespace store
