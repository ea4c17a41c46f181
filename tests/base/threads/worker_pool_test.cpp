/*
 * Checks that a pool finishes its work before its destructor returns, outlives a throwing task and
 * uses all its threads.
 */
#include "base/threads/worker_pool.h"

#include <barrier>
#include <latch>

#include <gtest/gtest.h>

namespace {

TEST(WorkerPoolTest, FinishesAllWorkBeforeItEnds) {
  std::atomic<int> done = 0;
  {
    WorkerPool pool(4);
    for (int i = 0; i < 1000; ++i) {
      pool.Post([&] {
        ++done;
        // Tasks posted by a running task still count while the pool is ending: 1000 outer and 1000
        // inner ones.
        pool.Post([&] { ++done; });
      });
    }
  }
  EXPECT_EQ(done, 2000);
}

TEST(WorkerPoolTest, GoesOnAfterAnException) {
  bool isDone = false;
  {
    WorkerPool pool(1);
    pool.Post([] { throw std::runtime_error("out of luck"); });
    // With one thread, this runs only if that thread survives the exception.
    pool.Post([&] { isDone = true; });
  }
  EXPECT_TRUE(isDone);
}

TEST(WorkerPoolTest, UsesEveryThread) {
  std::barrier meeting(4);
  std::latch done(100);
  WorkerPool pool(4);
  for (int i = 0; i < 100; ++i)
    pool.Post([&] {
      meeting.arrive_and_wait();  // ends only when four run
      done.count_down();
    });
  done.wait();  // a pool that ends starts no more threads
}

}  // namespace
