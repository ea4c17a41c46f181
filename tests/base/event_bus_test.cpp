/*
 * Tests the event bus together with the rate limiter and the hash storage. Handlers run apart from
 * the publisher, so the bus tests use latches to wait for them and to hold them back. The other
 * two classes get a clock that the test moves by hand, which lets it check both sides of a time
 * limit.
 */
#include "base/event_bus.h"

#include <latch>

#include <gtest/gtest.h>

#include "base/hash_storage.h"
#include "base/logger.h"
#include "base/rate_limiter.h"

namespace {

using namespace std::chrono_literals;

TEST(EventBusTest, GivesEachSubscriberEveryEventInOrder) {
  EventBus bus([] { return 42; });
  std::string first;
  std::latch done(2);
  // Subscribing again under the same name replaces this handler before anything is published.
  bus.Subscribe("a", [](const Event&) { FAIL() << "was replaced"; });
  bus.Subscribe("a", [&](const Event& event) {
    first += event.Type;
    // An exception must cost the subscriber no later event, so "2" and "3" still arrive.
    if (event.Type == "1") throw std::runtime_error("fell over");
    if (event.Type == "3") done.count_down();
  });
  bus.Subscribe("b", [&](const Event& event) {
    // An event without a timestamp gets the bus clock's 42; a given one is kept.
    EXPECT_EQ(event.Timestamp, event.Type == "2" ? 7 : 42);
    if (event.Type == "3") done.count_down();
  });
  bus.Publish({.Type = "1"});
  bus.Publish({.Type = "2", .Timestamp = 7});
  bus.Publish({.Type = "3", .Data = std::string("data")});
  done.wait();
  EXPECT_EQ(first, "123");
}

std::ptrdiff_t warningsOf(std::string_view type) {
  return std::ranges::count_if(logger::GetLogs(1000, "warning"), [&](const std::string& line) {
    return line.ends_with(fmt::format("subscriber slow queue full, dropping {}", type));
  });
}

TEST(EventBusTest, DropsWhatASlowSubscriberCannotTake) {
  EventBus bus(SystemClock);
  std::latch begun(1);
  std::latch go(1);
  std::map<std::string, int> handled;
  // One for "first" and 64 for the events that wait in the queue.
  std::latch last(65);
  bus.Subscribe("slow", [&](const Event& event) {
    ++handled[event.Type];
    if (event.Type == "first") begun.count_down();
    go.wait();
    last.count_down();
  });
  bus.Publish({.Type = "first"});
  // "first" has to be out of the queue and stuck in its handler, or it would take up one of the
  // places counted below.
  begun.wait();
  // 64 guesses fill the queue and 6 are dropped. The 60 alerts then push out 60 guesses, the next
  // 70 guesses find no place, and of the last 10 alerts 4 replace the remaining guesses and 6 are
  // dropped.
  for (int i = 0; i < 70; ++i) bus.Publish({.Type = "guess", .IsByStranger = true});
  for (int i = 0; i < 60; ++i) bus.Publish({.Type = "alert"});
  for (int i = 0; i < 70; ++i) bus.Publish({.Type = "guess", .IsByStranger = true});
  for (int i = 0; i < 10; ++i) bus.Publish({.Type = "alert"});
  go.count_down();
  last.wait();
  bus.Stop();
  EXPECT_EQ(handled, (std::map<std::string, int>{{"first", 1}, {"alert", 64}}));
  // Many events of each type were lost, but each type is logged once.
  EXPECT_EQ(warningsOf("guess"), 1);
  EXPECT_EQ(warningsOf("alert"), 1);
  bus.Publish({.Type = "late"});
  // After Stop, neither a publisher nor a new subscriber may set anything going.
  bus.Subscribe("late", [](const Event&) { FAIL(); });
  bus.Publish({.Type = "late"});
}

TEST(EventBusTest, AHandlerMayUnsubscribeItself) {
  EventBus bus(SystemClock);
  std::latch done(1);
  bus.Subscribe("once", [&](const Event&) {
    // This runs inside the handler, so an Unsubscribe that waited for the handler to finish would
    // hang. The latch also allows a single count, so "2" must not be delivered.
    bus.Unsubscribe("once");
    done.count_down();
  });
  bus.Publish({.Type = "1"});
  bus.Publish({.Type = "2"});
  done.wait();
}

TEST(RateLimiterTest, AllowsOncePerCooldown) {
  UnixMs now = 1'000'000;
  RateLimiter limiter(60s, [&] { return now; });
  EXPECT_TRUE(limiter.Allow("cpu.high", ""));
  EXPECT_TRUE(limiter.Allow("node.down", "a"));
  EXPECT_TRUE(limiter.Allow("node.down", "b"));
  now += 59'999;
  EXPECT_FALSE(limiter.Allow("node.down", "a"));
  now += 1;
  // The cooldown ends after exactly 60,000 ms, and the refusal one millisecond earlier didn't
  // prolong it.
  EXPECT_TRUE(limiter.Allow("node.down", "a"));
  EXPECT_FALSE(limiter.Allow("node.down", "a"));
  now -= 3'600'000;  // the clock was set back
  // Otherwise the limiter would stay silent until the clock had caught up with the hour.
  EXPECT_TRUE(limiter.Allow("node.down", "a"));
}

TEST(HashStorageTest, ForgetsWhatIsTooOld) {
  UnixMs now = 0;
  HashStorage storage(20min, [&] { return now; });
  const std::string key = storage.SaveHash("text");
  EXPECT_EQ(key, "1cb251ec0d568de6a929b520c4aed8d1");
  now = 1'200'000;
  storage.RemoveExpiredHashes();
  EXPECT_EQ(storage.GetValue(key), "text");
  ++now;
  // A text of exactly 20 minutes is kept, and one that is older stays readable until the next
  // RemoveExpiredHashes. Reading it doesn't renew it.
  EXPECT_EQ(storage.GetValue(key), "text");
  storage.RemoveExpiredHashes();
  EXPECT_EQ(storage.GetValue(key), std::nullopt);
}

}  // namespace
