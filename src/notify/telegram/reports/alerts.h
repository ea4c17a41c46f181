// Alerts in the chats of the admins.
#pragma once

#include "notify/alert.h"
#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

Html FormatAlert(const Texts& texts, const Alert& alert);

// Tries once. An alert that repeats within half an hour changes the message that is there.
Result<void> PostAlert(const Basics& basics, std::int64_t chat, const Alert& alert);

}  // namespace notify::telegram
