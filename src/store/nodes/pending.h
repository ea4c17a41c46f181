// What each node has yet to receive: the changes of its inbounds, for which it is dirty, and the traffic
// resets of clients, which are queued. store/nodes/inbound_resets.h has the queue of inbounds.
#pragma once

#include <map>
#include <unordered_set>

#include "model/traffic/rows.h"
#include "store/writer.h"

namespace store {

// Every write that changes an inbound calls this with the inbound's node. Does nothing for nullopt, which is
// an inbound of this panel.
Result<void> MarkNodeDirty(Write& write, std::optional<std::int64_t> nodeId);

using NodeIds = std::vector<std::int64_t>;

// Whether one of the inbounds is on a node that is disabled, not online or among `away`, so that a change has
// to wait. Returns false if the query fails.
bool AnyNodePending(db::Handle& handle, const std::vector<std::int64_t>& inboundIds, const NodeIds& away);

// Like AnyNodePending, for the inbounds that the client is attached to.
bool HasPendingNode(db::Handle& handle, const std::string& email, const NodeIds& away);

// Whether a change made since then waits for such a node, or a traffic reset for any. Returns false if the
// query fails.
bool WaitsForNode(db::Handle& handle, UnixMs since, const NodeIds& away);

struct NodeSyncState {
  bool Enable = false;
  std::string Status;
  bool Dirty = false;
  UnixMs DirtyAt = 0;
};

// Fails with db::NotFound if there is no such node.
Result<NodeSyncState> GetNodeSyncState(db::Handle& handle, std::int64_t nodeId);

// Removes the dirty mark after everything was pushed to the node, unless the node was marked again since
// `dirtyAt` was read.
Result<void> ClearNodeDirty(Write& write, std::int64_t nodeId, UnixMs dirtyAt);

// Queues the reset of each client for every node that serves him, or has done so lately. Returns the ids of
// those nodes. A reset by the calendar was due at `dueAt`. It is void if the node has reset the client by
// itself since then.
Result<std::vector<std::int64_t>> QueueNodeResets(Write& write, const std::vector<std::string>& emails,
                                                  std::optional<UnixMs> dueAt = {});

// Like QueueNodeResets, for clients who were renewed, by their emails, with when that was due.
Result<void> QueueRenewalResets(Write& write, const std::map<std::string, UnixMs>& renewed);

// Like QueueNodeResets, for all clients.
Result<std::vector<std::int64_t>> QueueAllNodeResets(Write& write);

// Queues the reset of each client for this node only.
Result<void> QueueResetsOnNode(Write& write, std::int64_t nodeId, const std::vector<std::string>& emails);

// Returns the node's queued resets, in the order in which they were first queued.
Result<std::vector<NodePendingReset>> PendingNodeResets(db::Handle& handle, std::int64_t nodeId);

// Whether a reset has been waiting for the node since before that time.
Result<bool> HasResetsBefore(db::Handle& handle, std::int64_t nodeId, UnixMs time);

// Has RemoveNodeResets keep the resets of clients whom the node lacks, although it has reported them before:
// they were renamed there since, which its next report tells, or deleted.
Result<void> QueueForRenamed(Write& write, const std::vector<NodePendingReset>& missing);

// Removes delivered resets from the queue, except those that were queued again since they were read.
Result<void> RemoveNodeResets(Write& write, const std::vector<NodePendingReset>& delivered);

}  // namespace store
