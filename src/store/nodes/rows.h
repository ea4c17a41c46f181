// The rows of nodes: the other panels that this one manages.
//
// A node's API token is stored encrypted if the operator provides a key. Rows are read and written with the
// token as it is stored.
#pragma once

#include "base/secrets/sealing.h"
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

// Records whether the operator was last told that the node is down, and not yet that it is up again.
Result<void> SetDownNotified(Write& write, std::int64_t nodeId, bool notified);

// Has the node get all of this panel's inbounds, as its own data is of no use any more. Nothing is taken over
// from it before.
Result<void> PushAllAnew(Write& write, std::int64_t nodeId);

// Records the id of the database that a node has, for panels that leave no marks: they give each database
// that they import a new one. Returns whether it has replaced its data since the last call, as after an older
// backup was restored there, and then has done what PushAllAnew does.
Result<bool> NoteNodeData(Write& write, std::int64_t nodeId, const std::string& dataId);

// Records whether the node goes by another calendar than this panel, as an older one does.
Result<void> NoteCalendar(Write& write, std::int64_t nodeId, bool isOther);

// Drops what this panel's database says that the node has yet to get, up to this time. For a database that is
// an older copy: the node has got it long since.
Result<void> ForgetWhatIsPending(Write& write, std::int64_t nodeId, UnixMs until);

// Deletes the node with its queued resets, its counters and its clients' addresses. Fails while inbounds are
// attached to it. Deleting a node that doesn't exist is not an error.
Result<void> DeleteNode(Write& write, std::int64_t id);

}  // namespace store
