// Alerts in the Discord channel.
#pragma once

#include "notify/alert.h"
#include "notify/discord/service.h"

namespace notify {

// Tries once. If Discord asks to wait, does so for up to 10 s.
Result<void> PostAlert(const Context& context, const DiscordService& discord, const Alert& alert);

}  // namespace notify
