#include "core/last_served.h"

#include "core/config/users.h"
#include "core/core_fixture.h"
#include "support/small_disk.h"

namespace {

TEST(LastServedTest, WhoHasLeftWhileTheDiskWasFullStaysOut) {
  const test::SmallDisk disk("size=16m,nr_inodes=100");
  if (!disk) GTEST_SKIP() << "not root";
  core::LastServed served(Environment({{"TOLVI_BIN_FOLDER", disk.Path()}}));
  std::vector<std::string> clients{"ann"};
  for (int i = 0; i < 1000; ++i) clients.push_back(fmt::format("bob{}", i));
  ASSERT_TRUE(served.Keep({.InboundConfigs = {test::Vless("in-1", clients)}}));

  const test::Hog hog(disk.Path());
  for (const std::string& client : clients)
    if (client != "ann") served.Note(std::array{core::LastServed::Change{.InboundID = 1, .Name = client}});
  std::vector<std::string> left;
  core::VisitUsers(served.Read().value().InboundConfigs.at(0),
                   [&](const std::string& name, auto) { left.push_back(name); });
  EXPECT_THAT(left, testing::ElementsAre("ann"));
}

}  // namespace
