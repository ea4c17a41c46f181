#include "host/fail2ban.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "support/temporary_folder.h"

namespace {

TEST(Fail2banTest, IsUsableWhenItsClientRunsAndNobodyTurnedItOff) {
  const test::TemporaryFolder folder;
  Environment environment;
  UnixMs now = 1000;
  const Clock clock = [&] { return now; };
  host::Fail2ban fail2ban(environment, clock, folder / "client");
  EXPECT_EQ(ToJson(fail2ban.GetFail2banStatus()).Text,
            R"({"enabled":true,"installed":false,"usable":false,"windows":false})");

  ASSERT_TRUE(WriteFile(folder / "client", "#!/bin/sh\n[ \"$*\" = -h ]\n", 0755));
  now += 29'999;
  EXPECT_FALSE(fail2ban.GetFail2banStatus().Usable);
  now += 1;
  EXPECT_TRUE(fail2ban.GetFail2banStatus().Usable);

  for (const std::string value : {"TRUE", "1", "", "true"}) {
    environment.Set("TOLVI_ENABLE_FAIL2BAN", value);
    EXPECT_EQ(fail2ban.GetFail2banStatus().Installed, value == "true") << value;
  }
}

}  // namespace
