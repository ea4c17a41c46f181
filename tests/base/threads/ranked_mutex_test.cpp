/*
 * Checks that taking a lock whose rank isn't above those already held aborts with both names. The
 * fixture's mutexes have ranks that rise from Inbound over CorePlanning to CoreRestart, and
 * CoreCounterRead also lies above Inbound. The expected deaths happen in a child process, so the
 * locks held by the test itself stay as they were.
 */
#include "base/threads/ranked_mutex.h"

#include <latch>

#include <gtest/gtest.h>

#include "base/threads/parallel.h"

namespace {

using namespace std::chrono_literals;

class RankedMutexDeathTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!HeldRanks::Checked) GTEST_SKIP() << "only debug builds check the lock order";
  }

  RankedMutex<LockRank::Inbound> inbound_;
  RankedMutex<LockRank::CorePlanning> planning_;
  RankedMutex<LockRank::CoreRestart> restart_;
  RankedMutex<LockRank::CoreCounterRead, std::timed_mutex> read_;
};

TEST_F(RankedMutexDeathTest, ALockOutOfOrderAbortsWithBothNames) {
  const std::lock_guard first(inbound_);
  const std::lock_guard second(restart_);
  EXPECT_DEATH(planning_.lock(), "taking CorePlanning while holding CoreRestart");
  EXPECT_DEATH(restart_.lock(), "taking CoreRestart while holding CoreRestart");
}

TEST_F(RankedMutexDeathTest, LocksMayBeReleasedInAnyOrder) {
  std::unique_lock first(planning_);
  std::unique_lock second(restart_);
  first.unlock();
  // Releasing the lower lock first leaves CoreRestart held, so the lower one can't be taken again
  // until that is gone.
  EXPECT_DEATH(first.lock(), "taking CorePlanning while holding CoreRestart");
  second.unlock();
  const std::lock_guard earlier(inbound_);
}

TEST_F(RankedMutexDeathTest, ATimedLockCountsOnlyIfItWasTaken) {
  const std::unique_lock taken(read_, 1ms);
  EXPECT_DEATH(inbound_.lock(), "taking Inbound while holding CoreCounterRead");
  // This thread holds nothing at first. Its failed attempt must leave no rank behind, or taking
  // the lower Inbound would abort.
  std::jthread([&] {
    EXPECT_FALSE(std::unique_lock(read_, 1ms));
    const std::lock_guard earlier(inbound_);
  }).join();
}

TEST_F(RankedMutexDeathTest, ParallelWorkersHoldWhatTheirCallerHolds) {
  const auto onWorker = [](auto& mutex) {
    // Without the latch, one thread might run both steps, and the worker's lock would never be
    // tried.
    std::latch bothRun(2);
    RunParallel(2, 2, [&, caller = std::this_thread::get_id()](std::size_t) {
      bothRun.arrive_and_wait();
      if (std::this_thread::get_id() != caller) const std::lock_guard lock(mutex);
    });
  };
  const std::lock_guard held(planning_);
  EXPECT_DEATH(onWorker(inbound_), "taking Inbound while holding CorePlanning");
  onWorker(restart_);
}

}  // namespace
