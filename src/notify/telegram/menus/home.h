// The first screen: for admins a summary of the panel with the menus, for clients their own cards.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

void ShowHome(const Tools& tools, const Actor& actor);

// The menu whose buttons restart the core, for example.
void ShowMaintenance(const Tools& tools, const Recipient& chat);

// The menus of an admin's home screen.
ButtonRows HomeRows(const Texts& texts);

std::vector<Action> HomeActions(const Tools& tools);

}  // namespace notify::telegram
