#include "store/traffic/resets.h"

#include "store/clients_fixture.h"

namespace {

class ResetCyclesTest : public test::ClientsTest {};

TEST_P(ResetCyclesTest, AreReadWithWhatIsUsed) {
  AddInbound(1, "vless",
             R"([{"email": "used", "trafficReset": "daily", "trafficResetDay": 3}, {"email": "other"},
                 {"email": "on", "enable": true, "trafficReset": "daily"}])");
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = "used", .Up = 60, .Down = 40, .Total = 100}));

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
