#include "base/limits/memory_room.h"

#include <future>

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;

TEST(MemoryRoomTest, WhoeverFindsNoRoomWaitsForOthers) {
  MemoryRoom room(100);
  MemoryRoom::Share most = room.Take(Context(), 0s, 70);
  const MemoryRoom::Share rest = room.Take(Context(), 0s, 30);
  EXPECT_TRUE(most && rest);
  EXPECT_FALSE(room.Take(Context(), 0s, 1));

  auto next = std::async(std::launch::async, [&] { return room.Take(Context(), 1h, 60); });
  most = nullptr;
  EXPECT_TRUE(next.get());

  const Context ends;
  auto none = std::async(std::launch::async, [&] { return room.Take(ends, 1h, 100); });
  ends.Cancel();
  EXPECT_FALSE(none.get());
}

TEST(MemoryRoomTest, WhatIsLongerThanTheRoomHasItToItself) {
  MemoryRoom room(100);
  const MemoryRoom::Share giant = room.Take(Context(), 0s, 500);
  EXPECT_TRUE(giant);
  EXPECT_FALSE(room.Take(Context(), 0s, 1));
}

}  // namespace
