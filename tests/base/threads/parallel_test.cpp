/*
 * Checks that Parallel returns its answers by index whatever order the steps end in, turns an
 * exception into an error, and keeps to its limit. RunParallel differs in that it passes an
 * exception on to the caller.
 */
#include "base/threads/parallel.h"

#include <barrier>

#include <gtest/gtest.h>

namespace {

TEST(ParallelTest, AnswersInOrderAndSurvivesExceptions) {
  const auto answers = Parallel(
      5, 3,
      [](std::size_t i) -> Result<int> {
        if (i == 1) return Fail("refused");
        if (i == 3) throw std::runtime_error("fell over");
        return static_cast<int>(10 * i);
      },
      [](std::size_t i) { return fmt::format("asking node {}", i); });
  std::string told;
  for (const auto& answer : answers)
    told += answer ? fmt::format("{};", *answer) : fmt::format("{};", answer.error().Text);
  // Steps 1 and 3 fail in different ways, yet 0, 2 and 4 still answer in their own places.
  EXPECT_EQ(told, "0;refused;20;panic: fell over;40;");
  EXPECT_TRUE(answers[3].error().Is(Panicked));
  EXPECT_TRUE(logger::GetLogs(1, "ERROR").at(0).contains("panic asking node 3: fell over | "));
}

TEST(ParallelTest, RunsAsManyAtOnceAsAllowedAndNoMore) {
  std::barrier meeting(4);
  std::atomic<int> running = 0;
  const auto answers = Parallel(12, 4, [&](std::size_t) {
    // Twelve steps make three rounds of four. A fifth step at once would break this count, and
    // fewer than four would hang at the barrier.
    EXPECT_LE(++running, 4);
    meeting.arrive_and_wait();  // ends only when four run
    --running;
    meeting.arrive_and_wait();
  });
  EXPECT_EQ(answers.size(), 12u);
}

TEST(ParallelTest, OneAtOnceKeepsTheOrder) {
  // A limit of zero or less works like 1 instead of running nothing.
  for (const int limit : {1, 0, -5}) {
    std::string order;
    Parallel(5, limit, [&](std::size_t i) { order += std::to_string(i); });
    EXPECT_EQ(order, "01234");
  }
  EXPECT_TRUE(Parallel(0, 4, [](std::size_t) { return true; }).empty());
}

TEST(ParallelTest, HandsOnWhatAStepThrows) {
  std::barrier meeting(2);  // so that a helper throws, too
  std::string told;
  try {
    RunParallel(100, 2, [&](std::size_t i) {
      if (i > 1) return;
      meeting.arrive_and_wait();
      throw std::runtime_error("fell over");
    });
  } catch (const std::runtime_error& error) {
    told = error.what();
  }
  // Steps 0 and 1 both throw, but the caller gets a single exception, after which the program
  // still runs.
  EXPECT_EQ(told, "fell over");
}

}  // namespace
