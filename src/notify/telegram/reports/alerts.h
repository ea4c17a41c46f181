// Tells the admins of the events that they want to hear of.
#pragma once

#include "notify/alert.h"
#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

Html FormatAlert(const Texts& texts, const Alert& alert);

// Posts the event to all admin chats, where one that repeats within half an hour changes the message that is
// there. Doesn't wait for Telegram.
void PostEvent(const NewsTools& tools, const Event& event);

}  // namespace notify::telegram
