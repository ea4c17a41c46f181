#include "core/readings/metrics.h"

#include "core/core_fixture.h"
#include "model/events.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

class XrayMetricsTest : public test::CoreTest {
 protected:
  void SetUp() override {
    Start();
    listen_ = FindText(*ParseJson(Stored().Metrics.Text), "listen");
    config = fmt::format(R"({{"metrics":{{"listen":" {} "}}}})", listen_);
  }

  void Observe(const char* observatory) { standin.Set("observatory", *ParseJson(observatory)); }

  std::string listen_;
  std::string config;
  std::int64_t threshold = 0;  // counts as 3
  std::map<std::string, double> series;
  std::vector<std::string> events;
  net::HttpClient client;
  core::XrayMetricsService metrics{
      client,
      {.GetConfig = [this]() -> Result<std::string> { return config; },
       .GetOutboundDownThreshold = [this]() -> Result<std::int64_t> { return threshold; },
       .Append = [this](const std::string& name, UnixMs, double value) { series[name] = value; },
       .Drop = [this](const std::string& name) { series.erase(name); },
       .Publish =
           [this](const Event& event) {
             const auto* data = std::any_cast<OutboundHealthData>(&event.Data);
             events.push_back(fmt::format("{} {} {}", event.Type, event.Source, data ? data->Error : ""));
           }}};
};

TEST_F(XrayMetricsTest, KeepsMemoryAndDelays) {
  json::array pauses(256, json::value(7));
  pauses[0] = 257;
  standin.Set("memstats",
              {{"HeapAlloc", 1}, {"Sys", 2}, {"HeapObjects", 3}, {"NumGC", 257}, {"PauseNs", pauses}});
  const std::string tooLong(129, 'x');
  Observe(fmt::format(R"({{"proxy":{{"alive":true,"delay":12}},"x":{{"outbound_tag":"other","delay":-1}},
                          "{}":{{}},"a\nb":{{}}}})",
                      tooLong)
              .c_str());
  metrics.Sample(5'000);
  EXPECT_TRUE(metrics.State().Enabled) << metrics.State().Reason;
  EXPECT_EQ(metrics.State().Listen, listen_);
  EXPECT_THAT(series, ElementsAre(Pair("xrAlloc", 1), Pair("xrHeapObjects", 3), Pair("xrNumGC", 257),
                                  Pair("xrObs.other.delay", -1), Pair("xrObs.proxy.delay", 12),
                                  Pair("xrPauseNs", 257), Pair("xrSys", 2)));
  ASSERT_EQ(metrics.ObservatorySnapshot().size(), 2);
  EXPECT_EQ(ToJson(metrics.ObservatorySnapshot().back()).Text,
            R"({"tag":"proxy","alive":true,"delay":12,"lastSeenTime":0,"lastTryTime":0,"updatedAt":5})");
  EXPECT_FALSE(metrics.HasObservatoryTag(tooLong));

  Observe(R"({"proxy":{}})");
  metrics.Sample(7'000);
  EXPECT_FALSE(series.contains("xrObs.other.delay"));
  EXPECT_FALSE(metrics.HasObservatoryTag("other"));
}

TEST_F(XrayMetricsTest, TellsWhyThereAreNone) {
  standin.Give("metrics", {.Code = 404});
  metrics.Sample(1);
  EXPECT_EQ(ToJson(metrics.State()).Text,
            fmt::format(R"({{"enabled":false,"listen":"{}","reason":"HTTP 404"}})", listen_));
  Observe(R"({"first":{"delay":1},"second":{"delay":"long"}})");
  metrics.Sample(1);
  EXPECT_THAT(metrics.State().Reason, testing::HasSubstr("delay"));
  config = "{}";
  metrics.Sample(1);
  EXPECT_EQ(ToJson(metrics.State()).Text,
            R"({"enabled":false,"listen":"","reason":"metrics block not configured in xray template"})");
  EXPECT_THAT(series, IsEmpty());
}

TEST_F(XrayMetricsTest, ReportsAnOutboundOnceWhenItFailsAndOnceWhenItIsBack) {
  const auto probe = [&](const char* alive, int delay, int time) {
    Observe(fmt::format(R"({{"proxy":{{"alive":{},"delay":{},"last_try_time":{}}}}})", alive, delay, time)
                .c_str());
    metrics.Sample(1);
  };
  probe("true", 5, 1);
  probe("false", -1, 2);
  probe("false", -1, 2);  // no new probe
  probe("false", -1, 3);
  EXPECT_THAT(events, IsEmpty());
  probe("false", -1, 4);
  probe("false", -1, 5);
  probe("true", 5, 6);
  probe("true", 5, 7);
  EXPECT_THAT(events, ElementsAre("outbound.down proxy probe failed", "outbound.up proxy "));
}

TEST_F(XrayMetricsTest, AllOutboundsOfAProviderMakeOneEvent) {
  for (int time = 1; time <= 3; ++time) {
    std::string page;
    for (int i = 100; i < 250; ++i)
      page += fmt::format(R"({}"p{}":{{"alive":false,"delay":-1,"last_try_time":{}}})",
                          page.empty() ? "" : ",", i, time);
    Observe(("{" + page + "}").c_str());
    metrics.Sample(1);
  }
  EXPECT_THAT(
      events,
      ElementsAre("outbound.down p100, p101, p102, p103, p104, p105, p106, p107, p108, p109 (+140) "));
}

}  // namespace
