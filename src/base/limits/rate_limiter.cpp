/*
 * Remembers when each pair of type and source was last allowed, and drops expired pairs at most
 * once per cooldown.
 */
#include "base/limits/rate_limiter.h"

#include "base/time/time.h"

bool RateLimiter::Allow(const std::string& type, const std::string& source) {
  const LockGuard lock(mutex_);
  const UnixMs now = clock_();
  if (!IsRecent(now, pruned_, cooldown_)) prune(now);
  const auto [last, isNew] = allowed_.try_emplace(type + ":" + source, now);
  // A refusal leaves the time as it is, so constant repetition still gets through once per
  // cooldown.
  if (!isNew && IsRecent(now, last->second, cooldown_)) return false;
  last->second = now;
  return true;
}

void RateLimiter::prune(UnixMs now) {
  std::erase_if(allowed_, [&](const auto& entry) { return !IsRecent(now, entry.second, cooldown_); });
  pruned_ = now;
}
