// What the bot tells about the machine and the core, in its reports and on its server screen.
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

Html ServerFigures(const Basics& basics, const host::Status& status);

// The local time, as the bot's texts show it.
std::string CurrentTime(const Basics& basics);
Html RefreshedOn(const Basics& basics);

}  // namespace notify::telegram
