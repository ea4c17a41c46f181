/*
 * Drives LoginLimiter with a clock that the tests set by hand. The fifth failure of one address
 * and name blocks that pair for fifteen minutes; a success, or five minutes gone by, wipes earlier
 * failures out.
 */
#include "api/login_limiter.h"

#include <gtest/gtest.h>

namespace {

constexpr UnixMs minute = 60'000;

class LoginLimiterTest : public testing::Test {
 protected:
  // Gives the result of the last call: 0, or the moment when the block ends.
  UnixMs fail(int times, const std::string& address = "1.1.1.1", const std::string& name = "ann") {
    UnixMs end = 0;
    for (int i = 0; i < times; ++i) end = limiter.RegisterFailure(address, name);
    return end;
  }

  UnixMs now = 1'000'000'000;
  api::LoginLimiter limiter{[this] { return now; }};
};

TEST_F(LoginLimiterTest, TheFifthFailureBlocksForAQuarterOfAnHour) {
  EXPECT_EQ(fail(4), 0);
  EXPECT_EQ(limiter.BlockedUntil("1.1.1.1", "ann"), 0);
  const UnixMs end = now + 15 * minute;
  EXPECT_EQ(fail(1), end);
  now = end - 1;
  EXPECT_EQ(limiter.BlockedUntil(" 1.1.1.1", "ANN "), end);
  EXPECT_EQ(limiter.BlockedUntil("2.2.2.2", "ann"), 0);
  EXPECT_EQ(limiter.BlockedUntil("1.1.1.1", "bob"), 0);
  // The end itself is no longer blocked, and counting starts afresh: four more failures do no
  // harm.
  now = end;
  EXPECT_EQ(limiter.BlockedUntil("1.1.1.1", "ann"), 0);
  EXPECT_EQ(fail(4), 0);
}

TEST_F(LoginLimiterTest, OldFailuresAndSuccessesForgive) {
  fail(4);
  now += 5 * minute + 1;
  EXPECT_EQ(fail(4), 0);
  limiter.RegisterSuccess("1.1.1.1", "ann");
  EXPECT_EQ(fail(4), 0);
  EXPECT_NE(fail(1), 0);
}

TEST_F(LoginLimiterTest, AFullTableKeepsItsBlocks) {
  fail(5);
  for (int i = 0; i < 10'100; ++i) fail(1, "2.2.2.2", std::to_string(i));
  EXPECT_NE(limiter.BlockedUntil("1.1.1.1", "ann"), 0);
}

}  // namespace
