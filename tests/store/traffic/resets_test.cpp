#include "store/traffic/resets.h"

#include "store/clients_fixture.h"

namespace {

class ResetCyclesTest : public test::ClientsTest {};

TEST_P(ResetCyclesTest, TellWhomTheirQuotaSwitchedOff) {
  AddInbound(
      1, "vless",
      R"([{"email": "used", "trafficReset": "daily", "trafficResetDay": 3}, {"email": "unlimited"}, {"email": "left"},
                 {"email": "on", "enable": true, "trafficReset": "daily"}, {"email": "full"}])");
  const ClientTraffic rows[] = {{.Email = "used", .Up = 60, .Down = 40, .Total = 100},
                                {.Email = "unlimited", .Up = 100},
                                {.Email = "left", .Up = 99, .Total = 100},
                                {.Email = "full", .Up = INT64_MAX, .Down = INT64_MAX, .Total = 5}};
  for (const ClientTraffic& row : rows) ASSERT_TRUE(db::Insert(Database(), row));
  using Emails = std::vector<std::string>;
  auto disabled = store::QuotaDisabledEmails(Database()).value();
  std::ranges::sort(disabled);
  EXPECT_EQ(disabled, (Emails{"full", "used"}));
  EXPECT_EQ(store::QuotaDisabledEmails(Database(), {"used", "left"}), Emails{"used"});
  EXPECT_EQ(store::QuotaDisabledEmails(Database(), {}), Emails());

  const auto daily = store::GetClientsByTrafficReset(Database(), "daily").value();
  ASSERT_EQ(daily.size(), 2U);
  for (const store::ClientResetCycle& cycle : daily) {
    EXPECT_EQ(cycle.Enable, cycle.Email == "on");
    EXPECT_EQ(cycle.TrafficResetDay, cycle.Email == "on" ? 0 : 3);
    EXPECT_EQ(cycle.Used, cycle.Email == "on" ? 0 : 100);
  }
}

TEST_ON_BOTH_ENGINES(ResetCyclesTest);

}  // namespace
