#include "host/load_checks.h"

#include <fstream>

#include <gmock/gmock.h>

#include "model/events.h"
#include "store/schema/tables.h"
#include "support/temporary_folder.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(LoadChecksTest, PublishesWhatAnEnabledNotifierWantsWhateverItsThreshold) {
  const test::TemporaryFolder folder;
  db::Database database(db::Sqlite(folder / "panel.db"));
  ASSERT_TRUE(store::PrepareSchema(database));
  store::Writer writer(database, SystemClock);
  const Codec codec;
  store::Settings settings(database, writer, codec, Environment());

  std::vector<std::string> events;
  host::LoadChecks checks(settings, host::Machine(folder.Path()), [&](const Event& event) {
    events.push_back(fmt::format("{} {}", event.Type, std::any_cast<SystemMetricData>(event.Data).Percent));
  });
  std::ofstream(folder / "meminfo") << "MemTotal: 100 kB\nMemAvailable: 60 kB\n";
  int minute = 0;
  const auto check = [&](const store::Settings::Texts& changed) {
    EXPECT_TRUE(settings.SetAll(changed));
    ++minute;
    std::ofstream(folder / "stat") << fmt::format("cpu {} 0 0 {}\n", 1000 + minute * 10, minute * 70);
    checks.CheckCpu();
    checks.CheckMem();
    return std::exchange(events, {});
  };
  EXPECT_THAT(check({}), IsEmpty());
  EXPECT_THAT(check({{"tgBotEnable", "true"}}), IsEmpty());
  EXPECT_THAT(check({{"smtpEnabledEvents", "xray.crash, memory.high"}}), ElementsAre("cpu.high 12.5"));
  EXPECT_THAT(check({{"smtpEnable", "true"}, {"tgCpu", "0"}}), ElementsAre("memory.high 40"));
  EXPECT_THAT(check({{"smtpMemory", "0"}, {"discordBotEnable", "true"}}), IsEmpty());
  EXPECT_THAT(check({}), ElementsAre("cpu.high 12.5"));
}

}  // namespace
