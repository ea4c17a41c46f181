// Brings the running core from one form of a local inbound to another: user by user where nothing else
// differs, so that connections go on, and else by taking the inbound away and adding it again.
#pragma once

#include "db/handle.h"
#include "runtime/runtime.h"

namespace changes {

// Both are as they are stored. After a failure the core needs a restart.
Result<void> ReplaceInCore(db::Handle& handle, runtime::Runtime& core, const Inbound& old,
                           const Inbound& inbound);

}  // namespace changes
