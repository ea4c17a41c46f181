/*
 * Checks that debts of one kind fall due with their most urgent entry, and that taking them
 * returns the reasons and clears them.
 */
#include "core/owed.h"

#include <gtest/gtest.h>

namespace {

using core::Debt;
using namespace std::chrono_literals;

TEST(Owed, IsDueWhenItsMostUrgentEntryIs) {
  core::Owed owed;
  EXPECT_EQ(owed.Take(Debt::Comparison), "");
  owed.Add(Debt::Comparison, "a", 1h);
  EXPECT_FALSE(owed.IsDue(Debt::Comparison));
  owed.Add(Debt::Comparison, "b", 0s);
  owed.Add(Debt::Comparison, "a", 1h);
  EXPECT_TRUE(owed.IsDue(Debt::Comparison));
  EXPECT_FALSE(owed.IsDue(Debt::Restart));
  // The repeated "a" is listed once, at its first place.
  EXPECT_EQ(owed.Take(Debt::Comparison), "a; b");
  EXPECT_FALSE(owed.IsDue(Debt::Comparison));

  owed.Add(Debt::Restart, "c", 1h);
  owed.MakeAllDue();
  EXPECT_TRUE(owed.IsDue(Debt::Restart));
}

}  // namespace
