// Slows down password guessing: five failures for one user name from one address within five minutes block
// that pair for 15 minutes.
//
// Lives as long as the process, so that a restart of the web server lifts no block. Thread-safe.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "base/time.h"

namespace api {

class LoginLimiter {
 public:
  explicit LoginLimiter(Clock clock) : clock_(std::move(clock)) {}

  // Held from BlockedUntil until the outcome is registered. Attempts for the same pair wait for each other,
  // or all that begin before the fifth failure would get their guess.
  class Turn {
   public:
    Turn(LoginLimiter& limiter, const std::string& address, const std::string& username);
    ~Turn();
    Turn(const Turn&) = delete;

   private:
    LoginLimiter& limiter_;
    const std::string key_;
  };

  // Returns when the block ends, or 0 if there is none.
  UnixMs BlockedUntil(const std::string& address, const std::string& username);

  // Returns the end of the block if this failure started one, otherwise 0.
  UnixMs RegisterFailure(const std::string& address, const std::string& username);

  void RegisterSuccess(const std::string& address, const std::string& username);

 private:
  struct Record {
    std::deque<UnixMs> failures;  // those that still count, the oldest first
    UnixMs blockedUntil = 0;
  };
  using Records = std::unordered_map<std::string, Record>;

  static void forgetOld(Record& record, UnixMs now);
  void makeRoom(UnixMs now);

  const Clock clock_;
  std::mutex mutex_;
  Records records_;
  std::unordered_set<std::string> trying_;  // the keys that have a Turn
  std::condition_variable tried_;
};

}  // namespace api
