/*
 * Checks that a balancer's fallbackTag must name a known outbound.
 */
#include "core/trial/targets.h"

#include <gtest/gtest.h>

#include "support/json.h"

namespace {

TEST(MissingTargetsTest, ABalancerFallsBackToAnOutboundThatExists) {
  const json::value config =
      test::Json(R"({"routing":{"balancers":[{"tag":"b","selector":["a"],"fallbackTag":"a1"},)"
                 R"({"tag":"c","selector":["a"],"fallbackTag":"typo"}]}})");
  const auto missing = core::FindMissingTargets(config, {"a1"});
  ASSERT_EQ(missing.size(), 1U);
  // Only "typo" is reported; "a1" is in the given list. The index counts from zero.
  EXPECT_EQ(missing[0].Fault, R"(there is no outbound "typo" (routing.balancers[1]))");
}

}  // namespace
