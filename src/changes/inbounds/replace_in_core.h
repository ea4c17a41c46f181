// Applies the update of a local inbound to the running core. If only clients differ, they are added and
// removed one by one, so that connections survive. Otherwise the inbound is replaced as a whole.
#pragma once

#include "db/handle.h"
#include "runtime/runtime.h"

namespace changes {

// `old` and `inbound` are the stored rows before and after the update. After a failure the core may lack it.
Result<void> ReplaceInCore(db::Handle& handle, runtime::Runtime& core, const Inbound& old,
                           const Inbound& inbound);

}  // namespace changes
