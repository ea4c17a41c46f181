// Whom the bot speaks to, and how long it waits for them when Telegram demands that.
//
//   messenger.Notice(press.By, text);                       // a handler answers whoever has pressed
//   messenger.Notice({chat, Patience::News}, text);         // the bot speaks by itself
#pragma once

#include <compare>
#include <tuple>

#include "notify/telegram/chat/update.h"

namespace notify::telegram {

// A client is a user whose Telegram id some client of the panel has.
enum class Level { Guest, Client, Admin };

// How long the bot waits until it can send a message. That depends on what has caused the message.
enum class Patience {
  Stranger,  // anybody can cause it: ten seconds
  Client,  // who shares the bot's threads with other clients: half a minute
  Admin,  // who has threads of his own: as long as Telegram demands
  News  // nobody has asked for it, and it must arrive: also until Telegram can be reached
};

struct Recipient {
  std::int64_t Chat = 0;
  telegram::Patience Patience = telegram::Patience::Stranger;
};

// A user in a chat.
struct Actor {
  std::int64_t Chat = 0;
  std::int64_t User = 0;  // 0 if unknown
  telegram::Level Level = telegram::Level::Guest;  // doesn't count when actors are compared

  bool IsAdmin() const { return Level == telegram::Level::Admin; }
  operator Recipient() const;

  auto operator<=>(const Actor& other) const {
    return std::tie(Chat, User) <=> std::tie(other.Chat, other.User);
  }
  bool operator==(const Actor& other) const { return (*this <=> other) == 0; }
};

Actor ActorOf(const Message& message, Level level);

// Who pressed the button, in the chat where it stands.
Actor ActorOf(const CallbackQuery& query, Level level);

}  // namespace notify::telegram
