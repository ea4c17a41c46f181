/*
 * Checks with real threads that turns on overlapping keys exclude each other, whatever the order
 * or repetition of the keys, and that keys not held are free. A deadlock shows as a test that does
 * not end.
 */
#include "changes/turns.h"

#include <thread>

#include <gtest/gtest.h>

namespace {

using Turns = changes::Turns<int, LockRank::Client>;

TEST(Turns, ThreadsWithOverlappingKeysInAnyOrderExcludeEachOther) {
  constexpr int rounds = 300;
  Turns turns;
  std::array<int, 3> counts{};
  const auto count = [&](const std::vector<int>& keys) {
    for (const int key : keys) {
      // The read and the write are split by a yield on purpose: two threads inside at once would
      // overwrite each other's count.
      const int before = counts[key];
      std::this_thread::yield();
      counts[key] = before + 1;
    }
  };
  std::vector<std::jthread> threads;
  for (const std::vector<int>& keys : {std::vector{0, 1}, {1, 2}, {2, 0}, {2, 1, 0, 0}, {}})
    threads.emplace_back([&, keys] {
      for (int round = 0; round < rounds; ++round) {
        const auto turn = keys.empty() ? turns.TakeAll() : turns.Take(keys);
        count(keys.empty() ? std::vector{1, 2} : keys);
      }
    });
  // Destroying the jthreads joins them, so the counts are final and may be read without a turn.
  threads.clear();
  // Each key is counted four times a round. Key 0 comes once from {0, 1}, once from {2, 0} and
  // twice from {2, 1, 0, 0}; keys 1 and 2 also get one from the thread that takes all.
  EXPECT_EQ(counts, (std::array{4 * rounds, 4 * rounds, 4 * rounds}));
}

TEST(Turns, KeysThatAreNotHeldOrReleasedEarlyAreFree) {
  Turns turns;
  auto turn = turns.Take({1, 2});
  turn.Release(2);
  // Joined while the first turn still holds 1, so this would hang if 2 had not been released.
  std::jthread([&] { const auto other = turns.Take({2, 3}); }).join();
}

}  // namespace
