// Whether nodes can be told of changes, and what they have yet to be told: that their inbounds changed, and
// whose traffic was reset.
#pragma once

#include <unordered_set>

#include "model/traffic/rows.h"
#include "store/writer.h"

namespace store {

// Every write that changes an inbound calls it; inbounds of this panel have no node.
Result<void> MarkNodeDirty(Write& write, std::optional<std::int64_t> nodeId);

// Whether changes of one of the inbounds, or of a client's, must wait for their node. What can't be read does
// not wait.
bool AnyNodePending(db::Handle& handle, const std::vector<std::int64_t>& inboundIds);
bool HasPendingNode(db::Handle& handle, const std::string& email);

struct NodeSyncState {
  bool Enable = false;
  std::string Status;
  bool Dirty = false;
  UnixMs DirtyAt = 0;
};
Result<NodeSyncState> GetNodeSyncState(db::Handle& handle, std::int64_t nodeId);  // or db::NotFound

// Remembers the reset of clients for every node that serves them; answers those nodes.
Result<std::vector<std::int64_t>> QueueNodeResets(Write& write, const std::vector<std::string>& emails);
Result<std::vector<std::int64_t>> QueueAllNodeResets(Write& write);

Result<std::unordered_set<std::string>> PendingNodeResetEmails(db::Handle& handle, std::int64_t nodeId);
Result<std::vector<NodePendingReset>> PendingNodeResets(db::Handle& handle,
                                                        std::int64_t nodeId);  // in their order

// After a delivery. What was queued again meanwhile stays.
Result<void> RemoveNodeResets(Write& write, const std::vector<NodePendingReset>& delivered);

}  // namespace store
