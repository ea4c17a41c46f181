#include "notify/event_filter.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "model/events.h"
#include "notify/settings_fixture.h"

namespace {

using notify::Channel;

TEST(EventFilterTest, EachChannelFollowsItsOwnSettings) {
  test::StoredSettings stored;
  const auto reported = [&](Channel channel) {
    const notify::EventFilter filter = notify::ReadEventFilter(stored.Settings, channel);
    std::vector<std::string> types;
    for (const char* type : {"login.attempt", "node.down", "cpu.high", ""})
      if (notify::Reports(filter, type)) types.push_back(type);
    return Join(types, " ");
  };
  EXPECT_EQ(reported(Channel::Telegram), "");
  stored.Set({{"tgBotEnable", "true"},
              {"discordBotEnable", "true"},
              {"discordEnabledEvents", ",, node.down , Login.Attempt,"},
              {"smtpEnable", "true"},
              {"smtpEnabledEvents", " ,"}});
  EXPECT_EQ(reported(Channel::Telegram), "login.attempt node.down cpu.high");
  EXPECT_EQ(reported(Channel::Discord), "node.down");
  EXPECT_EQ(reported(Channel::Mail), "");
  stored.Set({{"discordBotEnable", "false"}, {"smtpEnable", "nonsense"}});
  EXPECT_EQ(reported(Channel::Discord), "");
}

TEST(EventFilterTest, ALoadIsWantedOnceAnEnabledChannelHasAThreshold) {
  test::StoredSettings stored;
  const auto wanted = [&](const store::Settings::Texts& changed) {
    stored.Set(changed);
    std::string types;
    for (const char* type : {"cpu.high", "memory.high"})
      if (notify::IsLoadWanted(stored.Settings, type)) types += type;
    return types;
  };
  EXPECT_EQ(wanted({}), "");
  EXPECT_EQ(wanted({{"tgBotEnable", "true"}}), "cpu.high");
  EXPECT_EQ(wanted({{"smtpEnabledEvents", "xray.crash, memory.high"}}), "cpu.high");
  EXPECT_EQ(wanted({{"smtpEnable", "true"}, {"tgCpu", "0"}}), "memory.high");
  EXPECT_EQ(wanted({{"smtpMemory", "0"}}), "");
}

TEST(LoadThresholdTest, OnlyALoadAboveTheThresholdCounts) {
  const notify::EventFilter filter{.Cpu = 80, .Memory = 0};
  const auto exceeded = [&](const char* type, std::any data) {
    return notify::ExceededThreshold(filter, {.Type = type, .Data = std::move(data)}).value_or(-1);
  };
  EXPECT_EQ(exceeded("cpu.high", SystemMetricData{.Percent = 80.01}), 80);
  EXPECT_EQ(exceeded("cpu.high", SystemMetricData{.Percent = 80}), -1);
  EXPECT_EQ(exceeded("memory.high", SystemMetricData{.Percent = 99}), -1);
  EXPECT_EQ(exceeded("cpu.high", std::string("99")), -1);
}

}  // namespace
