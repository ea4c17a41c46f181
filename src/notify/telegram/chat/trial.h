// The operator's test of the bot's settings.
#pragma once

#include "model/panel/telegram.h"
#include "notify/telegram/chat/bot_api.h"

namespace notify::telegram {

// Sends the text to each admin chat. Fails if there is none, and with the first failure if any didn't get it.
Result<void> TryAdminChats(const Context& context, const BotApi& api, const AdminChats& admins,
                           const Html& text);

}  // namespace notify::telegram
