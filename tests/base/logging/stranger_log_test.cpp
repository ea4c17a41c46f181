#include "base/logging/stranger_log.h"

#include <gtest/gtest.h>

namespace {

TEST(StrangerLogTest, PushesOutNoOthers) {
  logger::Warning("a fault");
  for (int i = 0; i < 10'250; ++i) logger::WarnAboutStranger("failed login {}", i);
  const auto logs = logger::GetLogs(200, "warning");
  const auto fault =
      std::ranges::find_if(logs, [](const std::string& line) { return line.ends_with(" - a fault"); });
  ASSERT_NE(fault, logs.end());
  EXPECT_TRUE(fault[-1].ends_with("WARNING - failed login 0")) << fault[-1];
}

}  // namespace
