/*
 * Tests how failed logins lead to blocks for an address and name, and for the networks around the
 * address. Allow counts each login as a failure in advance; RegisterSuccess or Forgive takes that
 * back afterwards. The fixture owns the clock, so the tests move time by changing now.
 */
#include "base/limits/login_limiter.h"

#include <gtest/gtest.h>

namespace {

constexpr UnixMs minute = 60'000;

class LoginLimiterTest : public testing::Test {
 protected:
  // Returns the end of the block that stands after the last of the logins, or 0.
  UnixMs fail(int times, const std::string& address = "1.1.1.1", const std::string& name = "ann") {
    UnixMs end = 0;
    for (int i = 0; i < times; ++i) end = limiter.Allow(address, name).BlockedUntil;
    return end;
  }
  bool isAllowed(const std::string& address, const std::string& name) {
    return limiter.Allow(address, name).IsAllowed;
  }

  UnixMs now = 1'000'000'000;
  // The limiter reads now at each call, so a change takes effect at once.
  LoginLimiter limiter{[this] { return now; }};
};

TEST_F(LoginLimiterTest, TheFifthFailureBlocksForAQuarterOfAnHour) {
  EXPECT_EQ(fail(4), 0);
  const UnixMs end = now + 15 * minute;
  const auto fifth = limiter.Allow("1.1.1.1", "ann");
  // The fifth login is still checked, but the answer already says when the block ends that it
  // starts.
  EXPECT_TRUE(fifth.IsAllowed);
  EXPECT_EQ(fifth.BlockedUntil, end);
  now = end - 1;
  // Spaces around the address and the name and the case of the name must not open a fresh count.
  const auto sixth = limiter.Allow(" 1.1.1.1", "ANN ");
  EXPECT_FALSE(sixth.IsAllowed);
  EXPECT_EQ(sixth.BlockedUntil, end);
  EXPECT_TRUE(isAllowed("2.2.2.2", "ann"));
  EXPECT_TRUE(isAllowed("1.1.1.1", "bob"));
  now = end;
  // The block ends at exactly this time, and the count starts again from zero.
  EXPECT_EQ(fail(4), 0);
}

TEST_F(LoginLimiterTest, OldFailuresAndSuccessesForgive) {
  fail(4);
  // One millisecond past the five minutes in which failures count together. Otherwise the next
  // failure would be the fifth.
  now += 5 * minute + 1;
  EXPECT_EQ(fail(4), 0);
  EXPECT_NE(fail(1), 0);
  limiter.RegisterSuccess("1.1.1.1", "ann");
  EXPECT_EQ(fail(4), 0);
  EXPECT_NE(fail(1), 0);
}

TEST_F(LoginLimiterTest, AClockThatIsSetBackProlongsNothing) {
  fail(5);
  fail(4, "2.2.2.2");
  // The block of the first address and the four failures of the second now lie in the future. Both
  // are dropped rather than kept for another hour.
  now -= 60 * minute;
  EXPECT_EQ(fail(4), 0);
  EXPECT_EQ(fail(4, "2.2.2.2"), 0);
  EXPECT_NE(fail(1), 0);
}

TEST_F(LoginLimiterTest, ALoginThatCouldNotBeCheckedIsNoFailure) {
  fail(4);
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(isAllowed("1.1.1.1", "ann"));
    limiter.Forgive("1.1.1.1", "ann");
  }
  // Each Forgive took back just its own login. The four earlier failures still stand, so this one
  // is the fifth.
  EXPECT_NE(fail(1), 0);
}

// One customer of a hoster may have a whole /48.
TEST_F(LoginLimiterTest, WhoGuessesFromManyNetworksIsBlockedInTheWiderOnes) {
  const LoginLimiter::Networks around{"/56", "/48"};
  limiter.Spare("home");
  int checked = 0;
  for (int guess = 0; guess < 1000; ++guess) {
    const LoginLimiter::Networks networks{fmt::format("/56 {}", guess / 100), "/48"};
    // The address changes after five guesses, so its own block refuses none of them. The /56
    // changes after a hundred, which leaves the /48 to stop the rest.
    checked += limiter.Allow(std::to_string(guess / 5), "ann", networks).IsAllowed;
  }
  EXPECT_EQ(checked, 125);
  // No guess came from this /56, so the refusal is due to the /48. It holds for this name, as the
  // next line shows.
  EXPECT_FALSE(limiter.Allow("new", "ann", around).IsAllowed);
  EXPECT_TRUE(limiter.Allow("new", "bob", around).IsAllowed);
  EXPECT_TRUE(limiter.Allow("home", "ann", around).IsAllowed) << "somebody has logged in from there";
  EXPECT_TRUE(limiter.Allow("new", "ann", {"/56", "another /48"}).IsAllowed);
  now += 15 * minute;
  EXPECT_TRUE(limiter.Allow("new", "ann", around).IsAllowed);
}

// If successes and forgiven logins stayed counted, a big office behind one network would lock
// itself out.
TEST_F(LoginLimiterTest, ASuccessForgivesItselfInTheNetworksAround) {
  for (int login = 0; login < 1000; ++login) {
    ASSERT_TRUE(limiter.Allow(std::to_string(login), "ann", {"office"}).IsAllowed);
    if (login % 2) limiter.RegisterSuccess(std::to_string(login), "ann", {"office"});
    else limiter.Forgive(std::to_string(login), "ann", {"office"});
  }
}

TEST_F(LoginLimiterTest, AFullTableKeepsItsBlocks) {
  fail(5);
  // Over 10,000 other entries crowd the table, and making room for them must not drop a running
  // block.
  for (int i = 0; i < 10'100; ++i) fail(1, "2.2.2.2", std::to_string(i));
  EXPECT_FALSE(isAllowed("1.1.1.1", "ann"));
}

}  // namespace
