#include "net/io/crew.h"

#include <numeric>

#include <gtest/gtest.h>

namespace net {
namespace {

TEST(CrewTest, EachNumberIsDoneOnceBeforeShareReturns) {
  Crew crew;
  for (int round = 0; round < 2000; ++round) {
    std::vector<int> calls(1 + round % 300);
    crew.Share(calls.size(), [&](std::size_t first, std::size_t end) {
      for (std::size_t number = first; number < end; ++number) ++calls[number];
    });
    ASSERT_EQ(calls, std::vector<int>(calls.size(), 1));
  }
}

TEST(CrewTest, WhatWasPostedIsDoneBeforeItsEnd) {
  std::atomic<int> done = 0;
  {
    Crew crew;
    if (!crew.HasThreads()) GTEST_SKIP() << "a single processor";
    for (int i = 0; i < 1000; ++i) crew.Post([&] { ++done; });
  }
  EXPECT_EQ(done, 1000);
}

}  // namespace
}  // namespace net
