// Tells systemd that the panel serves, so that starting and updating the service waits for that, and reports
// a failure.
#pragma once

#include "base/process/environment.h"

namespace app {

// Does nothing if the panel was not started by systemd.
void TellServiceManager(const Environment& environment);

}  // namespace app
