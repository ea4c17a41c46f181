// Slows down password guessing: five failures for one user name from one address within five minutes block
// that pair for 15 minutes.
//
// Lives as long as the process, so that a restart of the web server lifts no block. Thread-safe.
#pragma once

#include <deque>
#include <mutex>
#include <string>
#include <unordered_map>

#include "base/time.h"

namespace api {

class LoginLimiter {
 public:
  explicit LoginLimiter(Clock clock) : clock_(std::move(clock)) {}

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
};

}  // namespace api
