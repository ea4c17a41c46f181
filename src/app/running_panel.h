// What a maintenance command can tell about the panel that runs beside it.
#pragma once

#include <cstdint>

#include "base/process/environment.h"

namespace app {

// Whether the panel that uses this environment's database listens on the TCP port. Sees only processes of the
// same user, or all as root. With PostgreSQL, any panel on this machine counts.
bool RunningPanelHolds(const Environment& environment, std::int64_t port);

}  // namespace app
