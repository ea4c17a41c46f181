// Tells the admins of the events that they want to hear of.
#pragma once

#include "notify/alert.h"
#include "notify/telegram/frame/tools.h"

namespace notify::telegram {

Html FormatAlert(const Texts& texts, const Alert& alert);

// Returns once the event is posted to all admin chats, where one that repeats within half an hour changes the
// message that is there.
void PostEvent(const Tools& tools, const Event& event);

}  // namespace notify::telegram
