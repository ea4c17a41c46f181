// One mutex for each inbound. Code that changes an inbound or its clients holds that mutex from before it
// reads the inbound until the change is applied. So changes never interleave, and they reach the servers in
// the order of their commits.
//
// Hold at most one at a time, and take none inside a write. Thread-safe.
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
  std::unordered_map<std::int64_t, Mutex> locks_;  // never erased: a thread may be waiting
};

}  // namespace changes
