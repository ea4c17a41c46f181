#include "model/panel/telegram.h"

#include <algorithm>

#include "base/text/text.h"

namespace {

constexpr std::int64_t generalTopic = 1;  // messages to it name no topic

Result<std::int64_t> parseNumber(std::string_view text) {
  const std::string trimmed = Trim(text);
  const auto number = ParseInteger(std::string_view(trimmed).substr(trimmed.starts_with('+') ? 1 : 0));
  if (!number) return FailAt({"tgBotChatId", "format"}, "{} is no number", Quoted(trimmed));
  return *number;
}

Result<void> add(AdminChats& chats, std::string_view entry) {
  const auto colon = entry.find(':');
  const std::int64_t chat = TRY(parseNumber(entry.substr(0, colon)));
  if (colon != entry.npos) {
    const std::string_view written = entry.substr(colon + 1);
    const std::int64_t topic = TRY(parseNumber(written));
    if (topic < 1) return Fail("invalid topic ID {} for chat {}", Quoted(written), chat);
    if (topic != generalTopic && chats.Topics.emplace(chat, topic).first->second != topic)
      return Fail("chat {} has more than one topic configured", chat);
  }
  if (std::ranges::find(chats.Ids, chat) == chats.Ids.end()) chats.Ids.push_back(chat);
  return {};
}

}  // namespace

Result<AdminChats> ParseAdminChats(std::string_view setting) {
  AdminChats chats;
  if (Trim(setting).empty()) return chats;
  for (const std::string& entry : Split(setting, ',')) TRY(add(chats, Trim(entry)));
  return chats;
}

bool IsBotToken(std::string_view text) {
  const auto colon = text.find(':');
  if (colon == text.npos || colon == 0 || text.size() - colon - 1 != 35) return false;
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
  return std::ranges::all_of(text.substr(0, colon), isDigit) &&
         std::ranges::all_of(text.substr(colon + 1),
                             [&](char c) { return isDigit(c) || isLetter(c) || c == '_' || c == '-'; });
}
