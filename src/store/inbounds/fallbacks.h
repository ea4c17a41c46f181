// Fallbacks: where an inbound forwards the connections that aren't meant for it. Here "parent" means the
// inbound that has the fallback, and "child" the inbound that the fallback leads to.
#pragma once

#include <unordered_map>

#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// Returns an inbound's "fallbacks" array for the core's configuration. A row without a destination leads to
// the address of its child, and is skipped if that inbound no longer exists.
Result<json::array> BuildFallbacksJSON(db::Handle& handle, std::int64_t parentId);

// Like BuildFallbacksJSON for every inbound that has fallbacks, by inbound id.
Result<std::unordered_map<std::int64_t, json::array>> BuildAllFallbacksJSON(db::Handle& handle);

// Like BuildFallbacksJSON, for rows that are not stored yet. Every child is given the same made-up address.
json::array SampleFallbacksJSON(std::int64_t parentId, const std::vector<InboundFallback>& rows);

// Whether an inbound of this protocol with this stream has the fallbacks of the table. Others have only what
// their settings say.
bool MayHaveFallbacks(std::string_view protocol, const json::value& stream);

// Returns the "fallbacks" that settings have, as the core writes them. Fails for one that the table can't
// hold.
Result<std::vector<InboundFallback>> FallbacksIn(const json::value& settings);

// Returns those of the inbound's settings if the table has none.
Result<std::vector<InboundFallback>> GetFallbacksOf(db::Handle& handle, std::int64_t parentId);

// Replaces the inbound's fallbacks. Skips rows that have neither a destination nor another inbound as child.
Result<void> SetFallbacksOf(Write& write, std::int64_t parentId, std::vector<InboundFallback> rows);

// Has the fallbacks that lead requests for a path to this inbound follow its new path. Returns their parents.
Result<std::vector<std::int64_t>> MoveFallbackPath(Write& write, std::int64_t childId,
                                                   const std::string& from, const std::string& to);

// Returns the parents of the fallbacks that take their destination from the address of this inbound.
Result<std::vector<std::int64_t>> FollowingParents(db::Handle& handle, std::int64_t childId);

}  // namespace store
