// Each pair of a user name with an address or network has a record. Every record holds a failure: Allow notes
// one beforehand, and RegisterSuccess and Forgive drop the record with the last. From the failure that sets
// the block until `blockedUntil`, none is added.
#include "base/limits/login_limiter.h"

#include "base/text/text.h"
#include "base/text/unicode.h"
#include "base/time/time.h"

namespace {

constexpr std::size_t maxFailures = 5;
constexpr std::size_t moreAround = 5;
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

LoginLimiter::Permit LoginLimiter::Allow(const std::string& address, const std::string& username,
                                         const Networks& around) {
  const LockGuard lock(mutex_);
  const UnixMs now = clock_();
  const Networks keys = keysOf(address, username, around);
  for (const std::string& key : keys)
    if (const auto found = records_.find(key);
        found != records_.end() && !isOver(found->second.blockedUntil, now))
      return {.BlockedUntil = found->second.blockedUntil};
  Permit permit{.IsAllowed = true};
  std::size_t most = maxFailures;
  for (const std::string& key : keys) {
    permit.BlockedUntil = std::max(permit.BlockedUntil, add(key, most, now));
    most *= moreAround;
  }
  return permit;
}

void LoginLimiter::RegisterSuccess(const std::string& address, const std::string& username,
                                   const Networks& around) {
  const LockGuard lock(mutex_);
  for (const std::string& key : keysOf(address, username, around)) takeBack(key);
  records_.erase(attemptKey(address, username));
}

void LoginLimiter::Forgive(const std::string& address, const std::string& username, const Networks& around) {
  const LockGuard lock(mutex_);
  for (const std::string& key : keysOf(address, username, around)) takeBack(key);
}

void LoginLimiter::Spare(const std::string& address) {
  const LockGuard lock(mutex_);
  if (spared_.size() == mostRecords) spared_.clear();
  spared_.insert(address);
}

// Returns the keys of the records in which a login counts, that of the address first.
LoginLimiter::Networks LoginLimiter::keysOf(const std::string& address, const std::string& username,
                                            const Networks& around) const {
  Networks keys{attemptKey(address, username)};
  if (spared_.contains(address)) return keys;
  for (const std::string& network : around) keys.push_back(attemptKey(network, username));
  return keys;
}

// Returns until when the record's logins are blocked now, or 0.
UnixMs LoginLimiter::add(const std::string& key, std::size_t most, UnixMs now) {
  if (!records_.contains(key)) makeRoom(now);
  Record& record = records_[key];
  std::erase_if(record.failures, [now](UnixMs failure) { return !counts(failure, now); });
  record.failures.push_back(now);
  record.blockedUntil = record.failures.size() < most ? 0 : now + lockout;
  return record.blockedUntil;
}

void LoginLimiter::takeBack(const std::string& key) {
  const auto found = records_.find(key);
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
