/*
 * Checks that a core which refuses everything puts the blame on no inbound.
 */
#include "core/trial/refusals.h"

#include "core/core_fixture.h"

namespace {

class RefusedInboundsTest : public test::CoreTest {};

TEST_F(RefusedInboundsTest, WhatRefusesAnythingIsNotSearchedAmongTheInbounds) {
  standin.Give("test", {.Print = "Failed to start: no", .Status = 23, .Always = true});
  const std::vector<core::InboundConfig> inbounds(16, test::Vless("in", {}));
  EXPECT_THAT(core::FindRefusedInbounds(*loader, {}, inbounds), testing::IsEmpty());
  // Two runs for sixteen inbounds show that the search stopped before dividing them.
  EXPECT_EQ(std::ranges::count_if(standin.Lines(), [](auto& line) { return line.starts_with("test "); }), 2);
}

}  // namespace
