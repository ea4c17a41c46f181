// Tells systemd that the panel serves. Starting the service and updating its package wait for that, and fail
// if the panel ends before.
#pragma once

#include "base/process/environment.h"

namespace app {

// Does nothing if the panel was not started by systemd.
void TellServiceManager(const Environment& environment);

}  // namespace app
