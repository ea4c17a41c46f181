// All that the bot reacts to. A file of handlers offers its rows as a function, and gets a line here.
#pragma once

#include "notify/telegram/frame/router.h"
#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// `tools` must outlive what is returned.
std::vector<Command> AllCommands(const Tools& tools);
std::vector<Action> AllActions(const Tools& tools);
std::unique_ptr<Router> MakeRouter(const Tools& tools);

}  // namespace notify::telegram
