// Slows down password guessing: five failures for one user name from one address within five minutes block
// that pair for 15 minutes.
//
//   const LoginLimiter::Permit permit = limiter.Allow(address, username);
//   if (permit.IsAllowed && isRight(password)) limiter.RegisterSuccess(address, username);
//
// Lives as long as the process, so that a restart of the web server lifts no block. Thread-safe.
#pragma once

#include <deque>
#include <string>
#include <unordered_map>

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

  // Returns whether the password may be checked. An allowed login counts as a failure until it succeeds, so
  // that simultaneous guesses count too.
  Permit Allow(const std::string& address, const std::string& username);

  // Forgets the pair's failures, and its block.
  void RegisterSuccess(const std::string& address, const std::string& username);

  // Takes back one failure, for a login that was allowed but couldn't be checked.
  void Forgive(const std::string& address, const std::string& username);

 private:
  struct Record {
    std::deque<UnixMs> failures;  // those that still count, the oldest first
    UnixMs blockedUntil = 0;
  };
  using Records = std::unordered_map<std::string, Record>;

  void makeRoom(UnixMs now) REQUIRES(mutex_);

  const Clock clock_;
  Mutex mutex_;
  Records records_ GUARDED_BY(mutex_);
};
