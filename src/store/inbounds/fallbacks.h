// Where inbounds hand the connections that are not their own, in the form that the core takes.
#pragma once

#include <unordered_map>

#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

// The "fallbacks" of one inbound. A row without destination leads to its child inbound, and is left out when
// that inbound is gone.
Result<json::array> BuildFallbacksJSON(db::Handle& handle, std::int64_t masterId);

// Those of all inbounds that have any, by id.
Result<std::unordered_map<std::int64_t, json::array>> BuildAllFallbacksJSON(db::Handle& handle);

Result<std::vector<InboundFallback>> GetFallbacksByMaster(db::Handle& handle, std::int64_t masterId);

// Puts the rows in the place of those that the master has. A row that leads nowhere is left out.
Result<void> SetFallbacksByMaster(Write& write, std::int64_t masterId, std::vector<InboundFallback> rows);

// Whether somebody's fallback follows the address of this inbound.
Result<bool> HasDerivedFallbackTo(db::Handle& handle, std::int64_t childId);

}  // namespace store
