#include "notify/telegram/chat/serving.h"

#include "notify/telegram/chat/bot_api.h"

namespace notify::telegram {
namespace {

bool mayArriveLater(const Error& error) {
  return error.Is(MustWait) || error.Is(NoAnswer) || error.Is(Expired);
}

}  // namespace

void ServeAll(const Context& life, std::deque<std::int64_t>& chats,
              const std::function<Result<void>(const Recipient& to)>& serve) {
  for (Patience patience = Patience::Client; !chats.empty() && !life.Ended();) {
    const std::int64_t chat = chats.front();
    const auto served = serve({chat, patience});
    if (life.Ended()) return;
    chats.pop_front();
    const bool isLate = !served && patience == Patience::Client && mayArriveLater(served.error());
    if (isLate) chats.push_back(chat);
    patience = isLate ? Patience::News : Patience::Client;
  }
}

}  // namespace notify::telegram
