// Who knows an inbound by his subscription or link, but can't connect to it any more, or doesn't know it yet.
#pragma once

#include <functional>
#include <optional>
#include <unordered_map>

#include "model/inbounds/earlier.h"
#include "model/inbounds/inbound.h"
#include "store/writer.h"

namespace store {

using ToldOf = std::function<ToldParts(const Inbound&)>;  // what apps are told of an inbound

// Call it in the write of each change of an inbound. A change that is taken back lets in those again who know
// the inbound from before.
Result<void> NoteChange(Write& write, const Inbound& before, const Inbound& now, const ToldOf& toldOf);

// Like NoteChange, for an inbound that is only switched on or off.
Result<void> NoteSwitch(Write& write, Inbound inbound, bool enable, const ToldOf& toldOf);

// Call it before clients are taken off the inbound, all of them unless their ids are given.
Result<void> NoteLoss(Write& write, std::int64_t inboundId,
                      const std::optional<std::vector<std::int64_t>>& clientIds = {});

// Returns by inbound id when those were told who can't connect now.
Result<std::unordered_map<std::int64_t, std::vector<ToldPeriod>>> VoidPeriods(db::Handle& handle);

}  // namespace store
