#include "notify/telegram/chat/serving.h"

#include "base/mutex.h"
#include "base/threads/parallel.h"
#include "notify/telegram/chat/bot_api.h"

namespace notify::telegram {
namespace {

bool mayArriveLater(const Error& error) {
  return error.Is(MustWait) || error.Is(NoAnswer) || error.Is(Expired);
}

}  // namespace

void ServeAll(const Context& life, std::deque<std::int64_t>& chats,
              const std::function<Result<void>(const Recipient& to)>& serve, int atOnce) {
  Mutex mutex;
  const auto next = [&]() -> std::optional<std::int64_t> {
    const LockGuard lock(mutex);
    if (chats.empty() || life.Ended()) return std::nullopt;
    const std::int64_t chat = chats.front();
    chats.pop_front();
    return chat;
  };
  const auto work = [&](std::size_t) {
    Patience patience = Patience::Client;
    while (const auto chat = next()) {
      const auto served = serve({*chat, patience});
      const bool isLate = !served && patience == Patience::Client && mayArriveLater(served.error());
      const LockGuard lock(mutex);
      if (life.Ended()) chats.push_front(*chat);
      else if (isLate) chats.push_back(*chat);
      patience = isLate ? Patience::News : Patience::Client;
    }
  };
  Parallel(static_cast<std::size_t>(atOnce), atOnce, work);
}

}  // namespace notify::telegram
