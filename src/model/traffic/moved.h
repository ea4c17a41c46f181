// How much somebody has moved, and sums over all records that have such members.
#pragma once

#include <cstdint>

struct MovedBytes {
  std::int64_t Up = 0;
  std::int64_t Down = 0;
};

inline constexpr auto HasMoved = [](const auto& record) { return record.Up > 0 || record.Down > 0; };

template <class Sum, class More>
void AddMoved(Sum& sum, const More& more) {
  sum.Up += more.Up;
  sum.Down += more.Down;
}

// Returns by how much counters have grown. One below its last value has begun again from zero.
inline std::int64_t Growth(std::int64_t before, std::int64_t now) {
  return now < before ? now : now - before;
}
inline MovedBytes Growth(const MovedBytes& before, const MovedBytes& now) {
  return {Growth(before.Up, now.Up), Growth(before.Down, now.Down)};
}
