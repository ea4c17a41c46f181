// What users type: "/start", "/usage anna" ...
#pragma once

#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

// All arguments must outlive what is returned.
std::vector<Command> UserCommands(const Tools& tools, const InviteTools& invites,
                                  const BroadcastTools& broadcast);

}  // namespace notify::telegram
