// The settings with which the panel acts as a Telegram bot: the bot's token, and the chats of its admins.
#pragma once

#include <cstdint>
#include <map>
#include <string_view>
#include <vector>

#include "base/result.h"

// The chats that the setting "tgBotChatId" names.
struct AdminChats {
  std::vector<std::int64_t> Ids;  // each once; a private chat has the id of its user
  std::map<std::int64_t, std::int64_t> Topics;  // chat -> forum topic, for those that have one
};

// Reads a list such as "123, -456:7", in which 7 is a topic of the group -456.
Result<AdminChats> ParseAdminChats(std::string_view setting);

// Whether the text has the form of a bot's token: the bot's number, a colon and 35 characters. Telegram may
// know none like that.
bool IsBotToken(std::string_view text);
