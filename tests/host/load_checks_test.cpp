#include "host/load_checks.h"

#include <fstream>

#include <gmock/gmock.h>

#include "model/events.h"
#include "support/temporary_folder.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(LoadChecksTest, PublishesEachLoadWhateverItIs) {
  const test::TemporaryFolder folder;
  std::vector<std::string> events;
  host::LoadChecks checks(host::Machine(folder.Path()), [&](const Event& event) {
    events.push_back(fmt::format("{} {}", event.Type, std::any_cast<SystemMetricData>(event.Data).Percent));
  });
  const auto check = [&](const char* cpuTimes) {
    std::ofstream(folder / "stat") << cpuTimes;
    checks.Run();
    return std::exchange(events, {});
  };
  EXPECT_THAT(check("cpu 1000 0 0 0\n"), IsEmpty());
  std::ofstream(folder / "meminfo") << "MemTotal: 100 kB\nMemAvailable: 60 kB\n";
  EXPECT_THAT(check("cpu 1010 0 0 70\n"), ElementsAre("cpu.high 12.5", "memory.high 40"));
  EXPECT_THAT(check("nonsense"), ElementsAre("memory.high 40"));
}

}  // namespace
