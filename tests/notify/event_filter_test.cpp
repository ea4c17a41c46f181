/*
 * Follows stored settings through to the decision which channel hears of an event. ReadEventFilter
 * makes a filter of one channel's settings, and Reports and ExceededThreshold question that
 * filter. Selection starts from the same settings but also takes a clock, since it holds back
 * repeats. A later Set leaves the keys it does not name as they were, so the steps within a test
 * build on each other.
 */
#include "notify/event_filter.h"

#include <gmock/gmock.h>

#include "base/text/text.h"
#include "model/events.h"
#include "notify/selection.h"
#include "notify/settings_fixture.h"

namespace {

using notify::Channel;

TEST(EventFilterTest, EachChannelFollowsItsOwnSettings) {
  test::StoredSettings stored;
  // Reads the filter anew at each call and so sees the latest Set. The result has the order of the
  // list below, not that of the setting. If the empty type were reported, it would show as a
  // trailing blank.
  const auto reported = [&](Channel channel) {
    const notify::EventFilter filter = notify::ReadEventFilter(stored.Settings, channel);
    std::vector<std::string> types;
    for (const char* type : {"login.attempt", "node.down", "cpu.high", "panel.copy", ""})
      if (notify::Reports(filter, type)) types.push_back(type);
    return Join(types, " ");
  };
  EXPECT_EQ(reported(Channel::Telegram), "");
  stored.Set({{"tgBotEnable", "true"},
              {"discordBotEnable", "true"},
              {"discordEnabledEvents", ",, node.down , Login.Attempt,"},
              {"smtpEnable", "true"},
              {"smtpEnabledEvents", " ,"}});
  EXPECT_EQ(reported(Channel::Telegram), "login.attempt node.down cpu.high panel.copy");
  // Blanks around "node.down" are dropped and empty entries ignored, but "Login.Attempt" does not
  // match "login.attempt": case counts.
  EXPECT_EQ(reported(Channel::Discord), "node.down panel.copy");
  EXPECT_EQ(reported(Channel::Mail), "panel.copy") << "a question reaches whoever chose nothing";
  stored.Set({{"discordBotEnable", "false"}, {"smtpEnable", "nonsense"}});
  EXPECT_EQ(reported(Channel::Discord), "");
}

TEST(SelectionTest, ARepeatedEventCountsOnceAMinuteButForLoginsAndOnTelegram) {
  test::StoredSettings stored;
  // The clock stands still until the test moves it, so the calls before that fall into the same
  // instant.
  UnixMs now = 1'700'000'000'000;
  notify::Selection selection(stored.Settings, [&] { return now; });
  const auto chosen = [&](const Event& event) {
    std::string channels;
    for (const auto& [channel, sign] :
         {std::pair(Channel::Telegram, 't'), {Channel::Discord, 'd'}, {Channel::Mail, 'm'}})
      if (selection.Choose(channel, event)) channels += sign;
    return channels;
  };
  EXPECT_EQ(chosen({"node.down", "too early"}), "");
  const std::string types = "login.attempt,node.down,cpu.high";
  stored.Set({{"smtpEnable", "true"},
              {"smtpEnabledEvents", types},
              {"discordBotEnable", "true"},
              {"discordEnabledEvents", types},
              {"tgBotEnable", "true"},
              {"tgEnabledEvents", types}});
  EXPECT_EQ(chosen({"node.up", "not wanted"}), "");
  EXPECT_EQ(chosen({"node.down", "a"}), "tdm");
  EXPECT_EQ(chosen({"node.down", "a"}), "t");
  // The second field belongs to what is compared: "b" is a new event although "a" was just told.
  EXPECT_EQ(chosen({"node.down", "b"}), "tdm");
  EXPECT_EQ(chosen({"cpu.high", "", SystemMetricData{.Percent = 10}}), "") << "and takes no minute";
  EXPECT_EQ(chosen({"cpu.high", "", SystemMetricData{.Percent = 99}}), "tdm");
  for (int i = 0; i < 2; ++i) EXPECT_EQ(chosen({"login.attempt", "192.0.2.1"}), "tdm");
  // Exactly 60,000 ms later the event counts as new, so the minute excludes its end.
  now += 60'000;
  EXPECT_EQ(chosen({"node.down", "a"}), "tdm");
}

TEST(LoadThresholdTest, OnlyALoadAboveTheThresholdCounts) {
  test::StoredSettings stored;
  // A threshold of 0 switches the check off, which is why a memory load of 99 yields nothing
  // below.
  stored.Set({{"tgMemory", "0"}});
  const notify::EventFilter filter = notify::ReadEventFilter(stored.Settings, Channel::Telegram);
  const auto exceeded = [&](const char* type, std::any data) {
    // -1 stands for "no threshold exceeded", also where the data is not a SystemMetricData.
    return notify::ExceededThreshold(filter, {.Type = type, .Data = std::move(data)}).value_or(-1);
  };
  EXPECT_EQ(exceeded("cpu.high", SystemMetricData{.Percent = 80.01}), 80);
  EXPECT_EQ(exceeded("cpu.high", SystemMetricData{.Percent = 80}), -1);
  EXPECT_EQ(exceeded("memory.high", SystemMetricData{.Percent = 99}), -1);
  EXPECT_EQ(exceeded("cpu.high", std::string("99")), -1);
}

}  // namespace
