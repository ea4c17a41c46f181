// The chats that the setting "tgBotChatId" names.
#pragma once

#include <cstdint>
#include <map>
#include <string_view>
#include <vector>

#include "base/result.h"

struct AdminChats {
  std::vector<std::int64_t> Ids;  // each once; a private chat has the id of its user
  std::map<std::int64_t, std::int64_t> Topics;  // chat -> forum topic, for those that have one
};

// Reads a list such as "123, -456:7", in which 7 is a topic of the group -456.
Result<AdminChats> ParseAdminChats(std::string_view setting);
