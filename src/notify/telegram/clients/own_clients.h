// What clients see of the panel: the cards of those clients that have the user's Telegram id, and the way to
// their links. Admins may have clients too.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// The home screen of a client. A user without clients is told the id that an admin needs.
void ShowOwnClients(const Tools& tools, const Actor& actor);

// Tells a user the Telegram id that an admin needs for adding him.
void AskToAddUser(const Tools& tools, const Actor& actor);

// Like ShowOwnClients, but an admin gets the buttons of his first client.
void ShowUsage(const Tools& tools, const Actor& actor);

std::vector<Action> OwnClientActions(const LinkTools& tools);

}  // namespace notify::telegram
