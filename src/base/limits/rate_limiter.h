// Limits repeated notifications to one in each cooldown period. Thread-safe.
#pragma once

#include <map>
#include <string>

#include "base/mutex.h"
#include "base/time/time.h"

class RateLimiter {
 public:
  RateLimiter(std::chrono::milliseconds cooldown, Clock clock)
      : cooldown_(cooldown), clock_(std::move(clock)) {}

  // Returns false if this type was allowed for this source less than a cooldown ago.
  bool Allow(const std::string& type, const std::string& source);

 private:
  void prune(UnixMs now) REQUIRES(mutex_);

  const std::chrono::milliseconds cooldown_;
  const Clock clock_;
  Mutex mutex_;
  std::map<std::string, UnixMs> allowed_ GUARDED_BY(mutex_);
  UnixMs pruned_ GUARDED_BY(mutex_) = 0;
};
