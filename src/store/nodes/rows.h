// The rows of nodes: the other panels that this one manages.
//
// A node's API token is stored encrypted if the operator provides a key. Rows are read and written with the
// token as it is stored.
#pragma once

#include "base/sealing.h"
#include "model/node.h"
#include "store/writer.h"

namespace store {

// Fails with db::NotFound if there is no such node.
Result<Node> GetNode(db::Handle& handle, std::int64_t id);

// Returns all nodes, ordered by id.
Result<std::vector<Node>> GetNodes(db::Handle& handle);

// Inserts a node and returns its id. Unlike elsewhere, its API token is plain text.
Result<std::int64_t> InsertNode(Write& write, const Codec& codec, Node node);

// Overwrites every column of the row with the node's id.
Result<void> SaveNode(Write& write, const Node& node);

Result<void> SetNodeEnable(Write& write, std::int64_t id, bool enable);

// Whether a node other than `id` has this GUID.
Result<bool> HasOtherNodeWithGuid(db::Handle& handle, std::int64_t id, const std::string& guid);

// Records the result of a probe. A node that reported no GUID keeps the one that it has. One that reports
// another GUID than before is another panel: its own inbounds have yet to be taken over, and it must get all
// of this panel's.
Result<void> UpdateHeartbeat(Write& write, const NodeHeartbeat& heartbeat);

// Records which data the node has: it gives an id to each database that it imports. Returns whether it has
// replaced its data since the last call, as after an older backup was restored there. It then counts as
// lacking all of this panel's inbounds, and nothing that it has is taken over before it has got them.
Result<bool> NoteNodeData(Write& write, std::int64_t nodeId, const std::string& dataId);

// Deletes the node with its queued resets, its counters and its clients' addresses. Fails while inbounds are
// attached to it. Deleting a node that doesn't exist is not an error.
Result<void> DeleteNode(Write& write, std::int64_t id);

}  // namespace store
