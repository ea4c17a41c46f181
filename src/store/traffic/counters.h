// Arithmetic on byte counters that can't overflow, for figures that come from outside.
#pragma once

#include <algorithm>

#include "db/expressions.h"

namespace store {

// Limits a counter to the range that both engines can add up.
inline std::int64_t ClampCounter(std::int64_t bytes) {
  return std::clamp<std::int64_t>(bytes, 0, db::LargestCounter);
}

// The sum of both directions, at most the largest counter.
inline std::int64_t UsedTraffic(std::int64_t up, std::int64_t down) {
  return std::min(ClampCounter(up), db::LargestCounter - ClampCounter(down)) + ClampCounter(down);
}

}  // namespace store
