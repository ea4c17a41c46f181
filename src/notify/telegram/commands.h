// What users type: "/start", "/usage anna" ...
#pragma once

#include "notify/telegram/frame/toolbox.h"

namespace notify::telegram {

// The toolbox must outlive what is returned.
std::vector<Command> UserCommands(const Toolbox& box);

}  // namespace notify::telegram
