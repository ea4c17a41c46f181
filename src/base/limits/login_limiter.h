// Slows down password guessing: five failures for one user name from one address within five minutes block
// that pair for 15 minutes. A guesser may have many addresses, so the networks around them are blocked, too,
// each after five times as many failures as the one within it.
//
//   const LoginLimiter::Permit permit = limiter.Allow(address, username);
//   if (permit.IsAllowed && isRight(password)) limiter.RegisterSuccess(address, username);
//
// Lives as long as the process, so that a restart of the web server lifts no block. Thread-safe.
#pragma once

#include <deque>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/mutex.h"
#include "base/time/time.h"

class LoginLimiter {
 public:
  // The fifth attempt is still allowed, and already sets the block, which RegisterSuccess lifts.
  struct Permit {
    bool IsAllowed = false;
    UnixMs BlockedUntil = 0;  // 0 without a block
  };

  explicit LoginLimiter(Clock clock) : clock_(std::move(clock)) {}

  // The networks around an address, the smallest first.
  using Networks = std::vector<std::string>;

  // Returns whether the password may be checked. An allowed login counts as a failure until it succeeds, so
  // that simultaneous guesses count too.
  Permit Allow(const std::string& address, const std::string& username, const Networks& around = {});

  // Forgets the pair's failures, and its block. In the networks around it, only this login is forgiven.
  void RegisterSuccess(const std::string& address, const std::string& username, const Networks& around = {});

  // Takes back one failure, for a login that was allowed but couldn't be checked.
  void Forgive(const std::string& address, const std::string& username, const Networks& around = {});

  // From now on, what others guess in the networks around this address doesn't block it.
  void Spare(const std::string& address);

 private:
  struct Record {
    std::deque<UnixMs> failures;  // those that still count, the oldest first
    UnixMs blockedUntil = 0;
  };
  using Records = std::unordered_map<std::string, Record>;

  Networks keysOf(const std::string& address, const std::string& username, const Networks& around) const
      REQUIRES(mutex_);
  UnixMs add(const std::string& key, std::size_t most, UnixMs now) REQUIRES(mutex_);
  void takeBack(const std::string& key) REQUIRES(mutex_);
  void makeRoom(UnixMs now) REQUIRES(mutex_);

  const Clock clock_;
  Mutex mutex_;
  Records records_ GUARDED_BY(mutex_);
  std::unordered_set<std::string> spared_ GUARDED_BY(mutex_);
};
