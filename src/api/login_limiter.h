// Slows down the guessing of passwords: five failures of a user from one address within five minutes block
// the two for a quarter of an hour.
//
// Lives as long as the process, so that a restart of the web server unblocks nobody. Any thread may use it.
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

  // When the next login may be tried; 0 for now.
  UnixMs BlockedUntil(const std::string& address, const std::string& username);

  // Answers the end of the block that this failure began, else 0.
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
