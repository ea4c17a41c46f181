// Tells when the core's log may lack records. The core queues 128 and drops what comes while its queue is
// full, so whatever is lacking, about as many arrive at once.
#pragma once

#include <array>

#include "base/time/time.h"

namespace core {

class Burst {
 public:
  // Call it for each record. Returns whether so many have come at once that others may be lacking.
  bool Hear(UnixMs now) {
    UnixMs& oldest = moments_[count_++ % moments_.size()];
    const bool isBurst = count_ > moments_.size() && now - oldest < atOnce;
    oldest = now;
    return isBurst;
  }

 private:
  // It takes the core 1 ms, and no crowd of clients opens so many flows.
  static constexpr UnixMs atOnce = 100;

  std::array<UnixMs, 100> moments_{};
  std::size_t count_ = 0;
};

}  // namespace core
