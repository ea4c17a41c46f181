// app/upkeep_test.cpp tries the gate with requests and an import.
#include "host/upkeep/gate.h"

#include <future>

#include <gmock/gmock.h>

namespace {

using namespace std::chrono_literals;

TEST(GateTest, GivesUpOnAPassThatDoesNotEndAndOpensAgain) {
  host::Gate gate(20ms);
  int calls = 0;
  const auto shut = [&] { return gate.WhileShut([&] { return ++calls, Result<void>(); }); };
  {
    const host::Gate::Pass pass(gate);
    EXPECT_THAT(std::async(std::launch::async, shut).get().error().Text, testing::HasSubstr("is busy"));
    // After the failed attempt a new pass must be possible again. That attempt must not have
    // called the function either, as the count is 1 after the next one.
    std::async(std::launch::async, [&] { const host::Gate::Pass another(gate); }).get();
  }
  EXPECT_TRUE(shut());
  EXPECT_EQ(calls, 1);

  const host::Gate::Pass pass(gate);
  {
    // Suspends the pass of this thread for the length of the block, so the gate can shut.
    // Afterwards the pass counts again.
    const host::Gate::Leave leave(gate);
    EXPECT_TRUE(std::async(std::launch::async, shut).get());
  }
  EXPECT_FALSE(std::async(std::launch::async, shut).get());
}

}  // namespace
