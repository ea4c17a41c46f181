// The token with which the panel acts as a Telegram bot.
#pragma once

#include <string_view>

// Whether the text has the form of such a token: the bot's number, a colon and 35 characters. Telegram may
// know none like that.
bool IsBotToken(std::string_view text);
