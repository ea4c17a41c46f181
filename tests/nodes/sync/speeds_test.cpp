#include "nodes/sync/speeds.h"

#include <gtest/gtest.h>

TEST(InboundSpeedsTest, CoverTheTimeSinceTheCounterLastMoved) {
  struct Case {
    UnixMs Now;
    std::int64_t Up;
    std::int64_t Speed;  // bytes in 5 s; 0: not listed
  };
  const Case cases[] = {
      {0, 1000, 0},  // the first sample
      {5'000, 6000, 5000}, {10'000, 6000, 0}, {15'000, 6000, 0},
      {20'000, 7500, 500}, {30'000, 7501, 0},  // too little to show
      {35'000, 7502, 1},   {40'000, 100, 0},  // was reset
      {41'000, 300, 200},  // early
  };
  nodes::InboundSpeeds speeds;
  for (const auto& [now, up, speed] : cases) {
    const auto found = speeds.Update({{.Tag = "web", .Up = up}}, now);
    EXPECT_EQ(found.empty() ? 0 : found.at(0).Up, speed) << now;
  }
}
