// Where inbounds hand the connections that are not their own, in the form that the core takes.
#pragma once

#include <unordered_map>

#include "base/json.h"
#include "db/handle.h"

namespace store {

// The "fallbacks" of one inbound. A row without destination leads to its child inbound, and is left out when
// that inbound is gone.
Result<json::array> BuildFallbacksJSON(db::Handle& handle, std::int64_t masterId);

// Those of all inbounds that have any, by id.
Result<std::unordered_map<std::int64_t, json::array>> BuildAllFallbacksJSON(db::Handle& handle);

}  // namespace store
