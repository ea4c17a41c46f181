// Who changes an inbound or its clients holds its lock, from before it reads the inbound until the servers
// know of the change. So two changes never mix, and the servers hear of them in the order of their commits.
//
// Take one lock at a time, and none inside a write. Any thread may use it.
#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

#include "base/ranked_mutex.h"

namespace changes {

class InboundLocks {
 public:
  using Mutex = RankedMutex<LockRank::Inbound>;

  [[nodiscard]] std::unique_lock<Mutex> LockInbound(std::int64_t inboundId) {
    return std::unique_lock(find(inboundId));
  }

 private:
  Mutex& find(std::int64_t inboundId) {
    const std::lock_guard lock(mutex_);
    return locks_[inboundId];
  }

  std::mutex mutex_;
  std::unordered_map<std::int64_t, Mutex> locks_;  // for good: somebody may wait for one
};

}  // namespace changes
