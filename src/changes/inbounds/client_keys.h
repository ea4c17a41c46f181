// What clients must be told of an inbound's secret keys, and only the core can compute.
#pragma once

#include "base/process/environment.h"
#include "changes/inbounds/draft.h"

namespace changes {

// Sets VLESS' "encryption" and the key that verifies REALITY's signature where they are missing, or still
// those of other secret keys in `old`, the inbound that is replaced. `old` is null for a new one. May run the
// core.
Result<void> CompleteClientKeys(const Environment& environment, const Inbound* old, Draft& draft);

}  // namespace changes
