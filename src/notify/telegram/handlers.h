// All that the bot reacts to. A file of handlers offers its rows as a function, and gets a line here.
#pragma once

#include "notify/telegram/frame/toolbox.h"

namespace notify::telegram {

// The toolbox must outlive what is returned.
std::vector<Command> AllCommands(const Toolbox& box);
std::vector<Action> AllActions(const Toolbox& box);
std::unique_ptr<Router> MakeRouter(const Context& life, const Toolbox& box);

// What clients and admins type: "/start", "/usage anna" ... The broadcasts have their own.
std::vector<Command> UserCommands(const Toolbox& box);

}  // namespace notify::telegram
