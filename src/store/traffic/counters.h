// Overflow-safe arithmetic on byte counters, for values that come from outside.
#pragma once

#include <algorithm>

#include "db/expressions.h"

namespace store {

// Limits a value to the range from 0 to db::LargestCounter.
inline std::int64_t ClampCounter(std::int64_t bytes) {
  return std::clamp<std::int64_t>(bytes, 0, db::LargestCounter);
}

// Returns the sum of both directions, at most db::LargestCounter.
inline std::int64_t UsedTraffic(std::int64_t up, std::int64_t down) {
  return std::min(ClampCounter(up), db::LargestCounter - ClampCounter(down)) + ClampCounter(down);
}

// Returns the SQL of the sum of two integers that are not negative, at most db::LargestCounter. Compares
// before it adds: on PostgreSQL a sum beyond 64 bits fails the statement.
inline std::string CappedSumExpr(std::string_view a, std::string_view b) {
  return fmt::format("(CASE WHEN {0} > {2} - {1} THEN {2} ELSE {0} + {1} END)", a, b, db::LargestCounter);
}

}  // namespace store
