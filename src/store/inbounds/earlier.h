// Who knows an inbound by his subscription or link, but can't connect to it any more.
#pragma once

#include <unordered_map>

#include "model/inbounds/earlier.h"
#include "store/writer.h"

namespace store {

// Call it in the write of each change of an inbound, with what apps are told before and after it. A change
// that is taken back lets in those again who know the inbound from before.
Result<void> NoteChange(Write& write, std::int64_t inboundId, const ToldParts& before, const ToldParts& now);

// Returns by inbound id when those were told who can't connect now.
Result<std::unordered_map<std::int64_t, std::vector<ToldPeriod>>> VoidPeriods(db::Handle& handle);

}  // namespace store
