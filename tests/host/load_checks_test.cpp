#include "host/load_checks.h"

#include <fstream>

#include <gmock/gmock.h>

#include "model/events.h"
#include "support/temporary_folder.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(LoadChecksTest, PublishesWhatIsWantedWhateverItIs) {
  const test::TemporaryFolder folder;
  std::vector<std::string> events, wanted;
  host::LoadChecks checks(
      host::Machine(folder.Path()),
      {.IsWanted = [&](const std::string& type) { return std::ranges::count(wanted, type) > 0; },
       .Publish =
           [&](const Event& event) {
             const double percent = std::any_cast<SystemMetricData>(event.Data).Percent;
             events.push_back(fmt::format("{} {}", event.Type, percent));
           }});
  std::ofstream(folder / "meminfo") << "MemTotal: 100 kB\nMemAvailable: 60 kB\n";
  int minute = 0;
  const auto check = [&](const std::vector<std::string>& types) {
    wanted = types;
    ++minute;
    std::ofstream(folder / "stat") << fmt::format("cpu {} 0 0 {}\n", 1000 + minute * 10, minute * 70);
    checks.CheckCpu();
    checks.CheckMem();
    return std::exchange(events, {});
  };
  EXPECT_THAT(check({}), IsEmpty());
  EXPECT_THAT(check({"cpu.high"}), IsEmpty());  // it has nothing to compare with yet
  EXPECT_THAT(check({"cpu.high"}), ElementsAre("cpu.high 12.5"));
  EXPECT_THAT(check({"memory.high"}), ElementsAre("memory.high 40"));
  EXPECT_THAT(check({"cpu.high"}), IsEmpty());
}

}  // namespace
