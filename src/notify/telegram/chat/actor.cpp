#include "notify/telegram/chat/actor.h"

#include <utility>

namespace notify::telegram {
namespace {

Patience patienceWith(Level level) {
  switch (level) {
    case Level::Guest: return Patience::Stranger;
    case Level::Client: return Patience::Client;
    case Level::Admin: return Patience::Admin;
  }
  std::unreachable();
}

}  // namespace

Actor::operator Recipient() const { return {Chat, patienceWith(Level)}; }

Actor ActorOf(const Message& message, Level level) { return {message.Chat, message.From.Id, level}; }
Actor ActorOf(const CallbackQuery& query, Level level) { return {query.Source.Chat, query.From.Id, level}; }

}  // namespace notify::telegram
