// What each node has of this panel's inbounds, as this panel last saw it. It tells what has changed on the
// node from what has changed here, and what was deleted here from what the node has added.
#pragma once

#include <map>
#include <unordered_set>

#include "model/inbounds/inbound.h"
#include "model/node_notes.h"
#include "store/writer.h"

namespace store {

Result<std::vector<SeenInbound>> SeenInbounds(db::Handle& handle, std::int64_t nodeId);

// Returns their forms by the ids of the inbounds here.
Result<std::map<std::int64_t, std::string>> SeenForms(db::Handle& handle, std::int64_t nodeId);

// Returns the id that its node gives the inbound, or 0 if the node hasn't reported it yet.
Result<std::int64_t> IdOnNode(db::Handle& handle, std::int64_t inboundId);

// Returns the tags under which the node had this panel's inbounds, by their ids there.
Result<std::map<std::int64_t, std::string>> SeenTags(db::Handle& handle, std::int64_t nodeId);

// Returns the ids on the node of those inbounds that are still stored here.
Result<std::unordered_set<std::int64_t>> SeenIdsOfStored(db::Handle& handle, std::int64_t nodeId);

// Replaces what was seen of the same inbounds, and under the same tags.
Result<void> SaveSeenInbounds(Write& write, const std::vector<SeenInbound>& inbounds);

// Notes the ids of inbounds that the node was known to have under these tags.
Result<void> SetSeenIds(Write& write, std::int64_t nodeId, const std::vector<Inbound>& there);

// Replaces only the settings that the node had under this tag, if it had any.
Result<void> SetSeenSettings(Write& write, std::int64_t nodeId, const std::string& tag,
                             const std::string& settings);

// Call it before an inbound is added to its node, as the answer may get lost. Until the node reports the
// inbound, it counts as a new one.
Result<void> NoteAddedInbound(Write& write, const SeenInbound& inbound);

// Like MarkNodeDirty, for a change of an inbound itself. Before its node is heard again, it may be changed
// back. Then what the node has got in between is no decision of its own.
Result<void> NoteEdit(Write& write, const Inbound& before, const Inbound& now);

Result<void> ForgetSeenInbound(Write& write, std::int64_t inboundId);

}  // namespace store
