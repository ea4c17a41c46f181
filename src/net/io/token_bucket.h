// Limits how often something happens. It takes eight bytes, as the rate is handed in with each call.
#pragma once

#include <algorithm>

#include "net/io/loop.h"

namespace net {

struct Rate {
  int PerSecond = 1;  // must be positive
  int Burst = 1;  // how many may come at once
};

// Holds Rate::Burst tokens at first.
class TokenBucket {
 public:
  // Returns false, and takes nothing, if the bucket is empty.
  bool Take(Rate rate, Moment now) {
    const auto cost = Moment::duration(std::chrono::seconds(1)) / rate.PerSecond;
    const Moment later = std::max(fullAt_, now) + cost;
    if (later > now + rate.Burst * cost) return false;
    fullAt_ = later;
    return true;
  }

 private:
  Moment fullAt_ = Moment::min();
};

}  // namespace net
