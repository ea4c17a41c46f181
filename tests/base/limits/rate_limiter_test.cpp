#include "base/limits/rate_limiter.h"

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;

TEST(RateLimiterTest, AllowsOncePerCooldown) {
  UnixMs now = 1'000'000;
  RateLimiter limiter(60s, [&] { return now; });
  EXPECT_TRUE(limiter.Allow("cpu.high", ""));
  EXPECT_TRUE(limiter.Allow("node.down", "a"));
  EXPECT_TRUE(limiter.Allow("node.down", "b"));
  now += 59'999;
  EXPECT_FALSE(limiter.Allow("node.down", "a"));
  now += 1;
  EXPECT_TRUE(limiter.Allow("node.down", "a"));
  EXPECT_FALSE(limiter.Allow("node.down", "a"));
  now -= 3'600'000;  // the clock was set back
  EXPECT_TRUE(limiter.Allow("node.down", "a"));
}

}  // namespace
