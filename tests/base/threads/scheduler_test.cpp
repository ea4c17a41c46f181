/*
 * Checks that jobs run at their times, one run after another, and that Stop ends and awaits them.
 * The calendar tests pass in their own clock, so a midnight can come within milliseconds, while
 * latches wait for the job.
 */
#include "base/threads/scheduler.h"

#include <latch>

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;

TEST(SchedulerTest, RunsEachJobByItselfAndGoesOnAfterAnException) {
  Scheduler scheduler(TimeZone::Utc(), SystemClock);
  std::atomic<int> running = 0;
  std::atomic<int> runs = 0;
  std::latch third(3);
  scheduler.Every(1ms, "stumbles", [&](const Context&) {
    // A run takes 3 ms but is due every 1 ms, so overlapping runs would count to 2 here.
    EXPECT_EQ(++running, 1);
    if (++runs <= 3) third.count_down();
    std::this_thread::sleep_for(3ms);
    --running;
    throw std::runtime_error("fell over");
  });
  // Stop can return soon only because it ends the context this job sleeps on.
  scheduler.Every(1ms, "blocks", [](const Context& context) { context.Sleep(1h); });
  third.wait();
  scheduler.Stop();
  const int before = runs;
  scheduler.Every(1ms, "late", [](const Context&) { FAIL() << "began after Stop"; });
  EXPECT_EQ(runs, before);
}

TEST(SchedulerTest, FollowsTheClockOnTheWall) {
  // Tokyo is nine hours ahead of UTC, so 15:00 UTC is its midnight.
  const UnixMs midnight = 15 * 3'600'000;  // in Tokyo
  std::atomic<int> looks = 0;
  std::atomic<bool> isMidnight = false;
  const Clock clock = [&] {
    ++looks;
    return isMidnight ? midnight : midnight - 20;
  };
  Scheduler scheduler(*TimeZone::Load("Asia/Tokyo"), clock);
  const int id = scheduler.Add(*ParseSchedule("@daily"), "removed", [](const Context&) { FAIL(); });
  scheduler.Remove(id);
  scheduler.Remove(id);
  const int before = looks;
  std::latch once(1);
  scheduler.Add(*ParseSchedule("@daily"), "report", [&](const Context&) {
    EXPECT_GE(clock(), midnight);
    once.count_down();
  });
  while (looks <= before + 2) std::this_thread::sleep_for(1ms);  // the removed job may look twice more
  isMidnight = true;
  once.wait();
}

TEST(SchedulerTest, AClockThatWasAheadDelaysNoJob) {
  constexpr UnixMs day = 24 * 3'600'000;
  const UnixMs readings[] = {9 * day + 1, day - 20, day};
  std::atomic<std::size_t> looks = 0;
  // The first look is 1 ms past a midnight, so the next one seems to be day 10. Later looks show
  // day 1 coming, and the job must run then, not nine days on.
  Scheduler scheduler(TimeZone::Utc(), [&] { return readings[std::min<std::size_t>(looks++, 2)]; });
  std::latch once(1);
  scheduler.Add(*ParseSchedule("@daily"), "report", [&](const Context&) { once.count_down(); });
  once.wait();
}

}  // namespace
