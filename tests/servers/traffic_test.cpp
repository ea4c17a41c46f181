/*
 * Checks that traffic is summed by row, not by name, and handed out once.
 */
#include "servers/traffic.h"

#include <gmock/gmock.h>

namespace servers {
namespace {

TEST(UncollectedTraffic, ItHoldsOneSumForEachTrafficRow) {
  UncollectedTraffic traffic;
  ClientTrafficDelta ann{.TrafficID = 7, .Email = "ann", .UUID = "x", .InboundID = 1, .Up = 1, .Down = 2};
  traffic.Add({ann});
  ann.Email = "renamed";
  // Row 7 comes a second time under a new name: 1 + 1 up, 2 + 2 down, and the latest name stays.
  traffic.Add({ann, {.Email = "ben", .UUID = "y", .InboundID = 1, .Up = 5}});
  std::vector<std::string> sums;
  for (const ClientTrafficDelta& delta : traffic.Take())
    sums.push_back(fmt::format("{} {}/{}", delta.Email, delta.Up, delta.Down));
  EXPECT_THAT(sums, testing::UnorderedElementsAre("renamed 2/4", "ben 5/0"));
  EXPECT_THAT(traffic.Take(), testing::IsEmpty());
}

}  // namespace
}  // namespace servers
