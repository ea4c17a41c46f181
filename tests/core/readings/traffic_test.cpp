#include "core/readings/traffic.h"

#include <gmock/gmock.h>

#include "core/core_fixture.h"

namespace {

using core::CoreTraffic;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

std::vector<std::string> written(const CoreTraffic& traffic) {
  std::vector<std::string> lines;
  for (const core::Traffic& tag : traffic.Tags)
    lines.push_back(fmt::format("{} {} {} {}", tag.IsInbound ? "in" : "out",
                                tag.InboundID ? std::to_string(tag.InboundID) : tag.Tag, tag.Up, tag.Down));
  for (const ClientTraffic& client : traffic.Clients)
    lines.push_back(fmt::format("{} {} {}",
                                client.TrafficID ? std::to_string(client.TrafficID) : client.Email, client.Up,
                                client.Down));
  return lines;
}

TEST(TrafficCounters, TurnsGrowingCountersIntoTraffic) {
  core::TrafficCounters counters;
  counters.Take({{"inbound>>>in-1>>>traffic>>>uplink", 1000},
                 {"outbound>>>in-1>>>traffic>>>downlink", 7},
                 {"inbound>>>api>>>traffic>>>uplink", 5},
                 {"user>>>a>>>traffic>>>downlink", 0},
                 {"something else", 9}});
  EXPECT_THAT(written(counters.News()), UnorderedElementsAre("in in-1 1000 0", "out in-1 0 7", "a 0 0"));
  counters.Take({{"inbound>>>in-1>>>traffic>>>uplink", 1500}, {"user>>>a>>>traffic>>>downlink", 20}});
  EXPECT_THAT(written(counters.News()), UnorderedElementsAre("in in-1 500 0", "a 0 20"));
  EXPECT_THAT(written(counters.Collect()), UnorderedElementsAre("in in-1 1500 0", "out in-1 0 7", "a 0 20"));
}

TEST(TrafficCounters, HandOnEachByteOnceToBeCharged) {
  core::TrafficCounters counters;
  const auto take = [&](std::int64_t bytes) {
    counters.Take({{"user>>>a>>>traffic>>>uplink", bytes}, {"outbound>>>o>>>traffic>>>uplink", bytes}});
  };
  take(100);
  EXPECT_THAT(written(counters.Collect()), UnorderedElementsAre("a 100 0", "out o 100 0"));
  take(130);
  counters.Restart();
  take(5);
  EXPECT_THAT(written(counters.Collect()), UnorderedElementsAre("a 35 0", "out o 35 0"));
  EXPECT_THAT(written(counters.Collect()), IsEmpty());
}

TEST(TrafficCounters, DropsWhatIsCountedForClientsThatWereReplaced) {
  core::TrafficCounters counters;
  const auto take = [&](std::int64_t bytes) { counters.Take({{"user>>>a>>>traffic>>>uplink", bytes}}); };
  take(100);
  counters.DropUntilRestart();
  take(130);
  EXPECT_THAT(written(counters.Collect()), IsEmpty());
  counters.Restart();
  take(5);
  EXPECT_THAT(written(counters.Collect()), ElementsAre("a 5 0"));
}

TEST(TrafficCounters, BelongToWhoeverHasTheName) {
  core::TrafficCounters counters;
  core::Names names;
  names.Join("ann", 7, "");
  const auto place = [&](const char* tag, std::int64_t inbound) {
    names.InCore({.InboundConfigs = {{.Tag = tag, .InboundID = inbound}}});
  };
  place("in-443", 1);
  const auto take = [&](std::int64_t bytes) {
    counters.Take({{"user>>>ann>>>traffic>>>uplink", bytes}, {"inbound>>>in-443>>>traffic>>>uplink", bytes}},
                  names);
  };
  take(100);
  names.Join("anna", 7, "");
  place("in-8443", 1);
  place("in-443", 2);
  take(103);
  EXPECT_THAT(written(counters.News()), UnorderedElementsAre("in in-8443 103 0", "anna 103 0"));
  take(110);
  EXPECT_THAT(written(counters.Collect()), UnorderedElementsAre("in 1 110 0", "7 110 0"));
}

class TrafficTest : public test::CoreTest {};

// Each byte that flowed is collected once, though the core restarts and not every reading is collected.
TEST_F(TrafficTest, CountsEachByteOnce) {
  EXPECT_TRUE(xray.GetXrayTraffic().error().Is(core::XrayNotRunning));
  Start();
  std::int64_t booked = 0;
  const auto charge = [&](bool collects) {
    ASSERT_TRUE(xray.GetXrayTraffic());
    if (!collects) return;
    for (const ClientTraffic& client : xray.Counters().Collect().Clients) booked += client.Up;
  };
  for (int round = 1; round <= 6; ++round) {
    standin.Flow("user>>>a>>>traffic>>>uplink", round);
    charge(round % 2 == 0);
    standin.Flow("user>>>a>>>traffic>>>uplink", 10 * round);
    ASSERT_TRUE(xray.RestartXray(core::Force::Yes));
  }
  standin.Flow("user>>>a>>>traffic>>>uplink", 1000);
  ASSERT_TRUE(xray.StopXray());
  ASSERT_TRUE(xray.RestartXray(core::Force::Yes));
  charge(true);
  EXPECT_EQ(booked, 21 + 210 + 1000);
}

TEST_F(TrafficTest, AHangingCoreDoesNotKeepItsSuccessorWaiting) {
  Start();
  standin.Give("QueryStats", {.Hang = true, .Always = true});
  std::jthread reader([&] { EXPECT_FALSE(xray.GetXrayTraffic()); });
  ASSERT_NE(standin.WaitFor("QueryStats"), "");
  EXPECT_TRUE(xray.RestartXray(core::Force::Yes));
  standin.Forget("QueryStats");
  EXPECT_TRUE(xray.GetXrayTraffic());
}

}  // namespace
