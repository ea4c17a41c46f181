// Which requests have made their changes, so that a repeated one is known even if the panel was killed before
// it could answer. They are remembered for a day, by digests that reveal nothing.
#pragma once

#include "store/writer.h"

namespace store {

Result<bool> IsMade(db::Handle& handle, const std::string& digest, UnixMs now);

// Records that this write makes the change.
Result<void> NoteMade(Write& write, const std::string& digest);

}  // namespace store
