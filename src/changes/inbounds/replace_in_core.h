// Applies the update of a local inbound to the running core. If only clients differ, they are added and
// removed one by one, so that connections survive. Otherwise the inbound is replaced as a whole.
#pragma once

#include "db/handle.h"
#include "runtime/runtime.h"

namespace changes {

// `old` and `inbound` are the stored rows before and after the update. Returns whether clients may have
// left, whose connections are still open. After a failure the core needs a restart.
Result<bool> ReplaceInCore(db::Handle& handle, runtime::Runtime& core, const Inbound& old,
                           const Inbound& inbound);

}  // namespace changes
