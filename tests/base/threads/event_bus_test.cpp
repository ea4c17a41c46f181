/*
 * Drives the bus from the publishing side and watches what handlers receive. Latches hold the test
 * until the handlers have run, since Publish doesn't wait for them. The tests cover order, a
 * handler that throws, a full queue that prefers some events to others, publishing from a handler,
 * and calls after Stop.
 */
#include "base/threads/event_bus.h"

#include <latch>

#include <gtest/gtest.h>

#include "base/logging/logger.h"

namespace {

using namespace std::chrono_literals;

TEST(EventBusTest, GivesEachSubscriberEveryEventInOrder) {
  // The clock gives 42 to events published without a timestamp; event "2" brings its own 7 and
  // keeps it.
  EventBus bus([] { return 42; });
  std::string first;
  std::latch done(2);
  bus.Subscribe("a", [&](const Event& event) {
    first += event.Type;
    if (event.Type == "1") throw std::runtime_error("fell over");
    if (event.Type == "3") done.count_down();
  });
  bus.Subscribe("b", [&](const Event& event) {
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
  std::latch last(65);
  bus.Subscribe("slow", [&](const Event& event) {
    ++handled[event.Type];
    if (event.Type == "first") begun.count_down();
    go.wait();
    last.count_down();
  });
  bus.Publish({.Type = "first"});
  // The first event must have left the queue and be blocking its handler, or it would take up one
  // of the places counted below.
  begun.wait();
  for (int i = 0; i < 70; ++i) bus.Publish({.Type = "guess", .IsByStranger = true});
  for (int i = 0; i < 60; ++i) bus.Publish({.Type = "alert"});
  for (int i = 0; i < 70; ++i) bus.Publish({.Type = "guess", .IsByStranger = true});
  for (int i = 0; i < 10; ++i) bus.Publish({.Type = "alert"});
  go.count_down();
  last.wait();
  bus.Stop();
  // Of 70 alerts, 64 get through and 6 are dropped. None of the 140 guesses does, though half of
  // them came before the alerts.
  EXPECT_EQ(handled, (std::map<std::string, int>{{"first", 1}, {"alert", 64}}));
  // Many drops of one type in a row leave a single warning, so a flood can't fill the log.
  EXPECT_EQ(warningsOf("guess"), 1);
  EXPECT_EQ(warningsOf("alert"), 1);
  bus.Publish({.Type = "late"});
  bus.Subscribe("late", [](const Event&) { FAIL(); });
  bus.Publish({.Type = "late"});
}

TEST(EventBusTest, AHandlerMayPublish) {
  EventBus bus(SystemClock);
  std::latch done(1);
  bus.Subscribe("a", [&](const Event& event) {
    if (event.Type == "1") bus.Publish({.Type = "2"});
    else done.count_down();
  });
  bus.Publish({.Type = "1"});
  done.wait();
}

}  // namespace
