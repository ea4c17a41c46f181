/*
 * Books every permitted login as a failure before its outcome is known, so parallel attempts count
 * too. RegisterSuccess then drops the record, and Forgive takes back the latest attempt. All of
 * them run under one mutex, and each stored record keeps at least one failure time.
 */
#include "base/login_limiter.h"

#include "base/text.h"
#include "base/unicode.h"

namespace {

constexpr std::size_t maxFailures = 5;
constexpr UnixMs window = 5 * 60 * 1000;
constexpr UnixMs lockout = 15 * 60 * 1000;
// Example: a fifth failure at minute 10 blocks until minute 25, when failures before minute 20 no
// longer count, so the count starts afresh.
static_assert(lockout > window, "the failures that led to a block must not outlive it");
constexpr std::size_t mostRecords = 10'000;

std::string keyOf(const std::string& address, const std::string& username) {
  // The zero byte keeps pairs apart that would otherwise join alike, such as "ab" with "c" and "a"
  // with "bc".
  return Trim(address) + '\0' + LowerUnicode(Trim(username));
}

}  // namespace

LoginLimiter::Permit LoginLimiter::Allow(const std::string& address, const std::string& username) {
  const std::lock_guard lock(mutex_);
  const UnixMs now = clock_();
  const std::string key = keyOf(address, username);
  // Comes before the insertion, so that the table never grows beyond mostRecords.
  if (!records_.contains(key)) makeRoom(now);
  Record& record = records_[key];
  if (now < record.blockedUntil) return {.BlockedUntil = record.blockedUntil};
  while (!record.failures.empty() && record.failures.front() < now - window) record.failures.pop_front();
  record.failures.push_back(now);
  // The fifth attempt within the window still goes through, but blocks those after it.
  record.blockedUntil = record.failures.size() < maxFailures ? 0 : now + lockout;
  return {.IsAllowed = true, .BlockedUntil = record.blockedUntil};
}

void LoginLimiter::RegisterSuccess(const std::string& address, const std::string& username) {
  const std::lock_guard lock(mutex_);
  records_.erase(keyOf(address, username));
}

void LoginLimiter::Forgive(const std::string& address, const std::string& username) {
  const std::lock_guard lock(mutex_);
  const auto found = records_.find(keyOf(address, username));
  if (found == records_.end()) return;
  Record& record = found->second;
  record.failures.pop_back();
  record.blockedUntil = 0;
  if (record.failures.empty()) records_.erase(found);
}

// Blocked records are evicted last, so that an attacker can't lift a block by filling the table.
void LoginLimiter::makeRoom(UnixMs now) {
  if (records_.size() < mostRecords) return;
  const auto isBlocked = [now](const Records::value_type& entry) { return now < entry.second.blockedUntil; };
  // The times in these records no longer count, so nothing is lost with them.
  std::erase_if(records_, [&](const Records::value_type& entry) {
    return !isBlocked(entry) && entry.second.failures.back() < now - window;
  });
  if (records_.size() < mostRecords) return;
  const auto unblocked = std::ranges::find_if_not(records_, isBlocked);
  records_.erase(unblocked == records_.end() ? records_.begin() : unblocked);
}
