/*
 * Counts failed logins per pair of address and user name in one table, which a mutex guards, and
 * turns the fifth recent failure into a block. RegisterFailure doesn't look whether a block is
 * running, so callers have to ask BlockedUntil first. Records go after a success, when found
 * outdated, or to make room.
 */
#include "api/login_limiter.h"

#include "base/text.h"
#include "base/unicode.h"

namespace api {
namespace {

constexpr std::size_t maxFailures = 5;
constexpr UnixMs window = 5 * 60 * 1000;
constexpr UnixMs lockout = 15 * 60 * 1000;
constexpr std::size_t mostRecords = 10'000;

// The NUL keeps "ab" with "c" apart from "a" with "bc". Case and outer spaces don't make another
// name.
std::string keyOf(const std::string& address, const std::string& username) {
  return Trim(address) + '\0' + LowerUnicode(Trim(username));
}

}  // namespace

UnixMs LoginLimiter::BlockedUntil(const std::string& address, const std::string& username) {
  std::lock_guard lock(mutex_);
  const auto found = records_.find(keyOf(address, username));
  if (found == records_.end()) return 0;
  const UnixMs now = clock_();
  Record& record = found->second;
  if (now < record.blockedUntil) return record.blockedUntil;
  record.blockedUntil = 0;
  forgetOld(record, now);
  // Drops records that no longer say anything, so that the table doesn't fill up with them.
  if (record.failures.empty()) records_.erase(found);
  return 0;
}

UnixMs LoginLimiter::RegisterFailure(const std::string& address, const std::string& username) {
  std::lock_guard lock(mutex_);
  const UnixMs now = clock_();
  const std::string key = keyOf(address, username);
  // Must come before the reference below is taken, as it may erase records. Known pairs need no
  // room.
  if (!records_.contains(key)) makeRoom(now);
  Record& record = records_[key];
  forgetOld(record, now);
  record.failures.push_back(now);
  if (record.failures.size() < maxFailures) return 0;
  // Counting starts afresh after the block: a fifth failure at minute 4 blocks until minute 19,
  // and then five more are needed.
  record.failures.clear();
  return record.blockedUntil = now + lockout;
}

void LoginLimiter::RegisterSuccess(const std::string& address, const std::string& username) {
  std::lock_guard lock(mutex_);
  records_.erase(keyOf(address, username));
}

void LoginLimiter::forgetOld(Record& record, UnixMs now) {
  while (!record.failures.empty() && record.failures.front() < now - window) record.failures.pop_front();
}

// Blocked records are evicted last, so that an attacker can't lift a block by filling the table.
void LoginLimiter::makeRoom(UnixMs now) {
  if (records_.size() < mostRecords) return;
  const auto isBlocked = [now](const Records::value_type& entry) { return now < entry.second.blockedUntil; };
  // The newest failure is last, so if that is too old, all are.
  std::erase_if(records_, [&](const Records::value_type& entry) {
    const auto& failures = entry.second.failures;
    return !isBlocked(entry) && (failures.empty() || failures.back() < now - window);
  });
  if (records_.size() < mostRecords) return;
  // The map has no order, so this takes just some unblocked record, not the oldest.
  const auto unblocked = std::ranges::find_if_not(records_, isBlocked);
  records_.erase(unblocked == records_.end() ? records_.begin() : unblocked);
}

}  // namespace api
