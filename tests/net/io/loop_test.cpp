#include "net/io/loop.h"

#include <future>
#include <random>

#include <gtest/gtest.h>
#include <sys/eventfd.h>

namespace net {
namespace {

using namespace std::chrono_literals;

Moment now() { return std::chrono::steady_clock::now(); }

TEST(LoopTest, RunsAllPostedWorkInOrderDespiteExceptions) {
  std::string order;
  auto owner = Loop::Start("test").Take();
  Loop& loop = *owner;
  loop.Call([] { throw std::runtime_error("thrown on purpose"); });
  loop.Post([&] { loop.Call([&] { order += 'a'; }); });
  loop.Post([&] {
    loop.Post([&] { loop.Post([&] { order += 'c'; }); });
    order += 'b';
  });
  owner.reset();
  EXPECT_EQ(order, "abc");
}

TEST(LoopTest, TimersExpireInTheOrderOfTheirLastDeadlinesAndNeverEarly) {
  const auto loop = Loop::Start("test").Take();
  std::vector<std::unique_ptr<Timer>> timers(300);
  std::vector<Moment> deadlines(timers.size()), expired;
  std::promise<void> done;
  loop->Call([&] {
    for (std::size_t i = 0; i < timers.size(); ++i) {
      timers[i] = std::make_unique<Timer>(*loop, [&, i] {
        EXPECT_GE(now(), deadlines[i]);
        timers[i].reset();
        expired.push_back(deadlines[i]);
        if (expired.size() == 200) done.set_value();
      });
    }
    std::mt19937 random(1);
    for (std::size_t i = 0; i < 3 * timers.size(); ++i)
      timers[i % timers.size()]->SetAt(deadlines[i % timers.size()] = now() + random() % 20000 * 1us);
    for (std::size_t i = 0; i < timers.size(); i += 3) timers[i].reset();
  });
  done.get_future().wait();
  EXPECT_TRUE(std::ranges::is_sorted(expired));
}

TEST(LoopTest, ATimerThatIsAlwaysDueStarvesNothing) {
  const auto loop = Loop::Start("test").Take();
  std::optional<Timer> timer;
  loop->Call([&] { timer.emplace(*loop, [&] { timer->SetAt({}); }).SetAt({}); });
  loop->Call([] {});
  loop->Call([&] { timer.reset(); });
}

TEST(LoopTest, AWatchDestroyedInTheRoundOfItsEventIsNotCalled) {
  const auto loop = Loop::Start("test").Take();
  const Descriptor ready[] = {Descriptor(eventfd(1, 0)), Descriptor(eventfd(1, 0))};
  std::vector<std::unique_ptr<Watch>> watches;
  std::promise<void> called;
  int calls = 0;
  loop->Call([&] {
    for (const Descriptor& descriptor : ready) {
      watches.push_back(std::make_unique<Watch>(*loop, descriptor.Get(), [&] {
        watches.clear();
        if (++calls == 1) called.set_value();
      }));
      EXPECT_TRUE(watches.back()->Wait(Watch::For::Reading));
    }
  });
  called.get_future().wait();
  loop->Call([&] { EXPECT_EQ(calls, 1); });
}

}  // namespace
}  // namespace net
