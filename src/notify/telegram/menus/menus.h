// The first screen, and the menus behind it: maintenance and broadcasts.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// The first screen: for admins a summary of the panel with the menus, for clients their own cards.
void ShowHome(const Tools& tools, const Actor& actor);

// The menus of an admin's home screen.
ButtonRows HomeRows(const Texts& texts);

std::vector<Action> HomeActions(const Tools& tools);

// Files and restarts for admins, and the reset of all traffic.
void ShowMaintenance(const Tools& tools, const Recipient& chat);
std::vector<Action> MaintenanceActions(const MaintenanceTools& tools);

// Asks whether to reset the traffic of all clients.
void AskToResetTraffic(const Tools& tools, const Recipient& chat);

// Restarts the core even if nothing has changed, and tells how that went.
Html RestartCore(const Tools& tools);

// Broadcasts, which are messages of an admin to all clients that have a Telegram user: the bot asks for one,
// shows what it got, and sends it once the admin confirms.
std::vector<Command> BroadcastCommands(const BroadcastTools& tools);
std::vector<Action> BroadcastActions(const BroadcastTools& tools);

// Takes a message that the bot has asked for. All that follow each other make up the broadcast.
void TakeBroadcastInput(const BroadcastTools& tools, const Message& message, const Actor& by);

// Deletes the message that asks for a text, for an actor who has turned to something else.
void ForgetBroadcastPrompt(const BroadcastTools& tools, const Actor& actor);

}  // namespace notify::telegram
