#include "notify/telegram/memory/invite_attempts.h"

#include "base/time/time.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::hours attemptsCount(1);  // for this long

}  // namespace

int InviteAttempts::Add(std::int64_t user, UnixMs now) {
  const auto windows = windows_.Lock();
  std::erase_if(*windows,
                [&](const auto& entry) { return !IsRecent(now, entry.second.begin, attemptsCount); });
  Window& window = windows->try_emplace(user, Window{.begin = now}).first->second;
  return ++window.count;
}

}  // namespace notify::telegram
