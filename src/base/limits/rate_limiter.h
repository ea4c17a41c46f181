// Limits repeated notifications to one in each cooldown period. Thread-safe.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "base/time/time.h"

class RateLimiter {
 public:
  RateLimiter(std::chrono::milliseconds cooldown, Clock clock)
      : cooldown_(cooldown), clock_(std::move(clock)) {}

  // Returns false if this type was allowed for this source less than a cooldown ago.
  bool Allow(const std::string& type, const std::string& source);

 private:
  void prune(UnixMs now);

  const std::chrono::milliseconds cooldown_;
  const Clock clock_;
  std::mutex mutex_;
  std::map<std::string, UnixMs> allowed_;
  UnixMs pruned_ = 0;
};
