// What users type: "/start", "/usage anna" ...
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

std::vector<Command> UserCommands(const Tools& tools);

}  // namespace notify::telegram
