#include "base/scheduler.h"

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
    EXPECT_EQ(++running, 1);
    if (++runs <= 3) third.count_down();
    std::this_thread::sleep_for(3ms);
    --running;
    throw std::runtime_error("fell over");
  });
  scheduler.Every(1ms, "blocks", [](const Context& context) { context.Sleep(1h); });
  third.wait();
  scheduler.Stop();
  const int before = runs;
  scheduler.Every(1ms, "late", [](const Context&) { FAIL() << "began after Stop"; });
  EXPECT_EQ(runs, before);
}

TEST(SchedulerTest, FollowsTheClockOnTheWall) {
  // Each look at the clock takes ten minutes, so a day is soon over.
  std::atomic<UnixMs> now = 0;
  Scheduler scheduler(*TimeZone::Load("Asia/Tokyo"), [&] { return now += 600'000; });
  std::atomic<UnixMs> ran = 0;
  std::latch once(1);
  const int id = scheduler.Add(*ParseSchedule("@yearly"), "never", [](const Context&) { FAIL(); });
  scheduler.Remove(id);
  scheduler.Remove(id);
  scheduler.Add(*ParseSchedule("@daily"), "report", [&](const Context&) {
    if (ran.exchange(now)) return;
    once.count_down();
  });
  now = 15 * 3'600'000 - 1'200'000;
  once.wait();
  EXPECT_GE(ran, 15 * 3'600'000);  // midnight in Tokyo
}

}  // namespace
