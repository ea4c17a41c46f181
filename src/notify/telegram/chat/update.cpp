#include "notify/telegram/chat/update.h"

#include "base/json/json_members.h"

namespace notify::telegram {
namespace {

std::string textAt(const json::value& parent, std::string_view key) {
  return std::string(FindText(parent, key));
}

User parseUser(const json::value& user) {
  return {.Id = IntegerOf(At(user, "id")),
          .FirstName = textAt(user, "first_name"),
          .LastName = textAt(user, "last_name"),
          .UserName = textAt(user, "username")};
}

std::optional<PickedUsers> parsePicked(const json::value& message) {
  const json::value& shared = At(message, "users_shared");
  if (!shared.is_object()) return {};
  PickedUsers picked{.RequestId = IntegerOf(At(shared, "request_id"))};
  for (const json::value& user : Elements(shared, "users"))
    picked.Ids.push_back(IntegerOf(At(user, "user_id")));
  return picked;
}

}  // namespace

Message ParseMessage(const json::value& message) {
  const json::value& chat = At(message, "chat");
  const auto sizes = Elements(message, "photo");
  return {.Id = IntegerOf(At(message, "message_id")),
          .Chat = IntegerOf(At(chat, "id")),
          .ChatType = textAt(chat, "type"),
          .From = parseUser(At(message, "from")),
          .Text = textAt(message, "text"),
          .Caption = textAt(message, "caption"),
          .MediaGroup = textAt(message, "media_group_id"),
          .PhotoId = sizes.empty() ? "" : textAt(sizes.back(), "file_id"),
          .Picked = parsePicked(message)};
}

std::optional<Update> ParseUpdate(const json::value& update) {
  if (const json::value& given = At(update, "message"); given.is_object()) {
    Message message = ParseMessage(given);
    if (!message.Id || !message.Chat) return {};
    return message;
  }
  if (const json::value& query = At(update, "callback_query"); query.is_object()) {
    CallbackQuery callback{.Id = textAt(query, "id"),
                           .From = parseUser(At(query, "from")),
                           .Source = ParseMessage(At(query, "message")),
                           .Data = textAt(query, "data")};
    if (callback.Id.empty() || !callback.From.Id || !callback.Source.Chat) return {};
    return callback;
  }
  if (const json::value& query = At(update, "inline_query"); query.is_object()) {
    InlineQuery search{.Id = textAt(query, "id"),
                       .From = parseUser(At(query, "from")),
                       .ChatType = textAt(query, "chat_type"),
                       .Text = textAt(query, "query"),
                       .Offset = textAt(query, "offset")};
    if (search.Id.empty() || !search.From.Id) return {};
    return search;
  }
  return {};
}

}  // namespace notify::telegram
