// Every record holds a failure: Allow notes one beforehand, and RegisterSuccess and Forgive drop the record
// with the last. From the fifth failure that counts until `blockedUntil`, none is added.
#include "base/limits/login_limiter.h"

#include "base/text/text.h"
#include "base/text/unicode.h"
#include "base/time/time.h"

namespace {

constexpr std::size_t maxFailures = 5;
constexpr UnixMs window = 5 * 60 * 1000;
constexpr UnixMs lockout = 15 * 60 * 1000;
static_assert(lockout > window, "the failures that led to a block must not outlive it");
constexpr std::size_t mostRecords = 10'000;

std::string attemptKey(const std::string& address, const std::string& username) {
  return Trim(address) + '\0' + LowerUnicode(Trim(username));
}

bool isOver(UnixMs blockedUntil, UnixMs now) {
  return IsDue(now, blockedUntil, std::chrono::milliseconds(lockout));
}

// A failure that lies ahead comes from a clock that has been set back since.
bool counts(UnixMs failure, UnixMs now) { return failure <= now && failure >= now - window; }

}  // namespace

LoginLimiter::Permit LoginLimiter::Allow(const std::string& address, const std::string& username) {
  const LockGuard lock(mutex_);
  const UnixMs now = clock_();
  const std::string key = attemptKey(address, username);
  if (!records_.contains(key)) makeRoom(now);
  Record& record = records_[key];
  if (!isOver(record.blockedUntil, now)) return {.BlockedUntil = record.blockedUntil};
  std::erase_if(record.failures, [now](UnixMs failure) { return !counts(failure, now); });
  record.failures.push_back(now);
  record.blockedUntil = record.failures.size() < maxFailures ? 0 : now + lockout;
  return {.IsAllowed = true, .BlockedUntil = record.blockedUntil};
}

void LoginLimiter::RegisterSuccess(const std::string& address, const std::string& username) {
  const LockGuard lock(mutex_);
  records_.erase(attemptKey(address, username));
}

void LoginLimiter::Forgive(const std::string& address, const std::string& username) {
  const LockGuard lock(mutex_);
  const auto found = records_.find(attemptKey(address, username));
  if (found == records_.end()) return;
  Record& record = found->second;
  record.failures.pop_back();
  record.blockedUntil = 0;
  if (record.failures.empty()) records_.erase(found);
}

// Blocked records are evicted last, so that an attacker can't lift a block by filling the table.
void LoginLimiter::makeRoom(UnixMs now) {
  if (records_.size() < mostRecords) return;
  const auto isBlocked = [now](const Records::value_type& entry) {
    return !isOver(entry.second.blockedUntil, now);
  };
  std::erase_if(records_, [&](const Records::value_type& entry) {
    return !isBlocked(entry) && !counts(entry.second.failures.back(), now);
  });
  if (records_.size() < mostRecords) return;
  const auto unblocked = std::ranges::find_if_not(records_, isBlocked);
  records_.erase(unblocked == records_.end() ? records_.begin() : unblocked);
}
