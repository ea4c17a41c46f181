#include "core/connections/openings.h"

#include <gtest/gtest.h>

namespace {

TEST(Openings, TellWhoStandsOutWithinFiveMinutes) {
  core::Openings openings;
  UnixMs now = 1;
  const auto open = [&](const char* name, int count) {
    for (int i = 0; i < count; ++i) openings.Add(name, now);
  };
  const auto greediest = [&] {
    const core::Opener one = openings.TakeGreediest(now);
    return fmt::format("{} {}", one.Name, one.Flows);
  };
  EXPECT_EQ(greediest(), " 0");
  open("ann", 999);
  EXPECT_EQ(greediest(), " 0") << "a busy household";
  for (const char* name : {"bob", "eve", "kim"}) open(name, 500);
  open("ann", 4'000);
  EXPECT_EQ(greediest(), " 0") << "everybody is busy";
  open("ann", 1);
  EXPECT_EQ(greediest(), "ann 5000");
  EXPECT_EQ(greediest(), " 0");
  open("ann", 9'000);
  now += 301'000;
  EXPECT_EQ(greediest(), " 0");
}

}  // namespace
