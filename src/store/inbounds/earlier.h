// Since when whoever knows an inbound by his subscription or link can't connect to it.
#pragma once

#include <functional>
#include <unordered_map>

#include "model/inbounds/earlier.h"
#include "model/inbounds/inbound.h"
#include "model/told_period.h"
#include "store/writer.h"

namespace store {

// Whether whoever was told of the inbound in its earlier form can't connect to it as it is now.
using CutsOff = std::function<bool(const Inbound& told, const Inbound& now)>;

// Call it in the write of each change of an inbound. A change that is taken back lets in those again who know
// the inbound from before.
Result<void> NoteChange(Write& write, const Inbound& before, const Inbound& now, const CutsOff& cutsOff);

// Notes that nobody can connect any more with what he was told of the inbound until now.
Result<void> VoidLinks(Write& write, std::int64_t inboundId);

// Returns by inbound id when those were told who can't connect now.
Result<std::unordered_map<std::int64_t, std::vector<ToldPeriod>>> VoidPeriods(db::Handle& handle);

}  // namespace store
