// Keeps the logs of the core and of the IP limit from growing without bound. Failures are only logged.
//
// Files are emptied in place, because the core and fail2ban keep them open.
#pragma once

#include "base/process/environment.h"

namespace host {

// Empties the IP limit's log and the core's logs, and keeps one earlier generation of the log of banned
// addresses. A job runs this daily.
void ClearLogs(const Environment& environment);

// Empties the core's logs that are larger than 64 MiB.
void PruneXrayLogs(const Environment& environment);

// Creates the IP limit's logs where they are missing. fail2ban refuses to start without them.
void EnsureIpLimitLogs(const Environment& environment);

}  // namespace host
