// Which changes with a key of their own have been made, so that a repeated request is known even if the panel
// has ended since. They are remembered for a day, by digests that reveal nothing.
#pragma once

#include "store/writer.h"

namespace store {

Result<bool> IsMade(db::Handle& handle, const std::string& digest, UnixMs now);

// Says that this write makes the change.
Result<void> NoteMade(Write& write, const std::string& digest);

// For a change that was refused after all.
Result<void> ForgetMade(Write& write, const std::string& digest);

}  // namespace store
