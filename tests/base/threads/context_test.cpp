/*
 * Checks how an end spreads through a tree of contexts: from a parent to its children and copies,
 * but not from a child upwards. The error text tells a cancel from a passed deadline, and the
 * first cause stays. Sleeps and watchers are then tried against both kinds of end.
 */
#include "base/threads/context.h"

#include <latch>

#include <gtest/gtest.h>

namespace {

using namespace std::chrono_literals;

std::string stateOf(const Context& context) {
  const auto check = context.Check();
  return check ? "goes on" : check.error().Text;
}

TEST(ContextTest, EndsWithItsParentAndRemembersWhatEndedItFirst) {
  const Context root;
  const Context child = root.WithTimeout(1h).WithCancel();
  const Context copy = child;
  const Context late = root.WithTimeout(0ms);
  EXPECT_EQ(stateOf(child), "goes on");
  EXPECT_EQ(stateOf(late), "context deadline exceeded");
  // A child made after its parent has expired takes over the parent's cause, although its own hour
  // has just begun.
  EXPECT_EQ(late.WithTimeout(1h).Check().error().Kinds.front(), &Expired);

  root.Cancel();
  EXPECT_EQ(stateOf(copy), "context canceled");
  EXPECT_EQ(stateOf(root.WithCancel()), "context canceled");
  EXPECT_EQ(stateOf(late), "context deadline exceeded");
  EXPECT_EQ(child.Remaining(), 0ms);
}

TEST(ContextTest, CancellingAChildLeavesItsParentAlone) {
  const Context root;
  root.WithCancel().Cancel();
  EXPECT_EQ(stateOf(root), "goes on");
  EXPECT_EQ(root.Remaining(), std::chrono::milliseconds::max());
  // The parent's hour bounds the child. Adding the maximum to the present must not overflow into a
  // past deadline.
  EXPECT_GT(root.WithTimeout(1h).WithTimeout(std::chrono::milliseconds::max()).Remaining(), 59min);
}

TEST(ContextTest, SleepEndsWithTheContext) {
  const Context context;
  std::jthread canceller([&] { context.Cancel(); });
  EXPECT_FALSE(context.Sleep(1h));
  EXPECT_FALSE(Context().WithTimeout(1ms).Sleep(1h));
  EXPECT_TRUE(Context().Sleep(1ms));
}

TEST(ContextTest, TellsWatchersOnce) {
  for (const auto time : {0ms, 1ms, std::chrono::milliseconds(1h), std::chrono::milliseconds::max()}) {
    const Context context =
        time == std::chrono::milliseconds::max() ? Context() : Context().WithTimeout(time);
    std::latch called(1);
    const auto watch = context.OnEnd([&] { called.count_down(); });
    // The watch is reset before anything ends, so its callback must not run when the parent is
    // cancelled below.
    if (time > 1ms) context.WithTimeout(1h).OnEnd([] { FAIL() << "was taken back"; }).reset();
    if (time > 1ms) context.Cancel();
    called.wait();
  }
}

TEST(ContextTest, WatcherMayDropTheContextAndItself) {
  for (const bool timed : {false, true}) {
    auto context = std::make_unique<Context>(timed ? Context().WithTimeout(1h) : Context());
    // The copy shares the state, so there is still a context to cancel after the watcher has
    // dropped the original.
    const Context same = *context;
    std::unique_ptr<Context::Watch> watch;
    std::latch done(1);
    watch = context->OnEnd([&] {
      context.reset();
      watch.reset();
      done.count_down();
    });
    same.Cancel();
    done.wait();
  }
}

}  // namespace
