// What Telegram reports to the bot.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/json/json.h"

namespace notify::telegram {

struct User {
  std::int64_t Id = 0;  // 0 for nobody
  std::string FirstName;
  std::string LastName;
  std::string UserName;
};

struct PickedUsers {
  std::int64_t RequestId = 0;  // of the UserPicker
  std::vector<std::int64_t> Ids;
};

struct Message {
  std::int64_t Id = 0;
  std::int64_t Chat = 0;
  std::string ChatType;  // "private", "group" ...
  User From;
  std::string Text;
  std::string Caption;  // of a picture or document
  std::string MediaGroup;  // what the messages of an album have in common
  std::string PhotoId;  // of the largest size
  std::optional<PickedUsers> Picked;
};

struct CallbackQuery {
  std::string Id;
  User From;
  Message Source;  // the message with the button; an old one has only its Id and its chat

  std::string Data;  // what the button was given
  bool IsRepeated = false;  // pressed while the bot was still busy with the first press
};

struct InlineQuery {
  std::string Id;
  User From;
  std::string ChatType;  // "sender" in the private chat with the bot
  std::string Text;
  std::string Offset;
};

using Update = std::variant<Message, CallbackQuery, InlineQuery>;

// Returns nullopt for an update of another kind, and for one that lacks what it needs.
std::optional<Update> ParseUpdate(const json::value& update);

Message ParseMessage(const json::value& message);

}  // namespace notify::telegram
