/*
 * Checks that CatchPanic turns whatever is thrown into a text and a stack, and that Tasks ends its
 * threads through a shared context. Stop waits for them, and cancelling the parent reaches them
 * too.
 */
#include "base/threads/tasks.h"

#include <latch>

#include <gtest/gtest.h>

#include "base/threads/panic.h"

namespace {

using namespace std::chrono_literals;

// Inlined, the function would have no frame of its own, and its name would be missing from the
// stack.
[[gnu::noinline]] void stumble() { throw std::runtime_error("fell over"); }

TEST(PanicTest, TellsWhereTheExceptionWasThrown) {
  const auto panic = CatchPanic([] {
    try {
      stumble();
    } catch (const std::exception&) {
      // Rethrowing must not replace the stack of the first throw.
      throw;
    }
  });
  ASSERT_TRUE(panic);
  EXPECT_EQ(panic->Text, "fell over");
  EXPECT_NE(panic->Stack.find("stumble"), std::string::npos) << panic->Stack;

  EXPECT_EQ(CatchPanic([] { throw 5; })->Text, "unknown exception");
  EXPECT_NE(CatchPanic([] { (void)std::string().at(1); })->Stack, "");
  EXPECT_FALSE(CatchPanic([] {}));
}

TEST(TasksTest, StopEndsAndAwaitsThem) {
  const Context parent;
  std::atomic<int> ended = 0;
  Tasks tasks(parent);
  for (int i = 0; i < 5; ++i) {
    tasks.Start("sleeper", [&](const Context& context) {
      context.Sleep(1h);
      ++ended;
      stumble();
    });
  }
  EXPECT_FALSE(tasks.Life().Ended());
  tasks.Stop();
  // Each task counts before it throws, so 5 shows that Stop has waited for all of them.
  EXPECT_EQ(ended, 5);
  EXPECT_FALSE(parent.Ended());

  tasks.Start("late", [](const Context&) { FAIL() << "began after Stop"; });
}

TEST(TasksTest, EndWithTheirParent) {
  const Context parent;
  Tasks tasks(parent);
  std::latch ended(1);
  tasks.Start("sleeper", [&](const Context& context) {
    context.Sleep(1h);
    ended.count_down();
  });
  parent.Cancel();
  ended.wait();
}

}  // namespace
