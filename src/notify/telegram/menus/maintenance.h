// Files and restarts for admins, and the reset of all traffic.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// Asks whether to reset the traffic of all clients.
void AskToResetTraffic(const Tools& tools, const Recipient& chat);

// Restarts the core even if nothing has changed, and tells how that went.
Html RestartCore(const Tools& tools);

std::vector<Action> MaintenanceActions(const MaintenanceTools& tools);

}  // namespace notify::telegram
