#include "changes/traffic/traffic_fixture.h"

namespace {

using testing::Contains;

TEST(MonthlyResetDue, FallsOnceIntoEachMonth) {
  const struct {
    std::int64_t ResetDay;
    int Year, Month, DueOn;
  } cases[] = {{31, 2026, 3, 31}, {31, 2026, 4, 30}, {31, 2026, 2, 28}, {30, 2028, 2, 29},
               {30, 2026, 3, 30}, {0, 2026, 3, 1},   {-4, 2026, 3, 1}};
  for (const auto& [resetDay, year, month, dueOn] : cases)
    for (int day = 1; day <= 31; ++day)
      EXPECT_EQ(changes::MonthlyResetDue(resetDay, {year, month, day}), day == dueOn)
          << resetDay << " on " << year << "-" << month << "-" << day;
}

class PeriodicResetsTest : public test::TrafficTest {};

TEST_P(PeriodicResetsTest, AnInboundIsResetWithItsClientsAndOnlyItsQuotaIsForgiven) {
  const auto add = [&](Inbound inbound, const std::vector<Client>& clients = {}) {
    static std::int64_t port = 20'000;
    inbound.Up = 10;
    inbound.Protocol = "vless";
    inbound.Port = ++port;
    return AddInbound(inbound, clients);
  };
  const auto usedUp = add({.Total = 10, .TrafficReset = "daily", .Tag = "used up"},
                          {Limited("ann", {.TotalGB = 5, .Enable = true})});
  const auto expired = add({.Total = 10, .ExpiryTime = Now - 1000, .TrafficReset = "daily"});
  const auto byHand = add({.Total = 11, .TrafficReset = "daily"});
  const auto weekly = add({.Total = 10, .TrafficReset = "weekly"}, {Named("bob")});
  ASSERT_TRUE(Changes().Inbounds.SetInboundEnable(byHand, false));
  ASSERT_TRUE(Use({{"ann", 5}, {"bob", 5}}));
  Calls();

  Traffic().PeriodicResets.Run("daily", TimeZone::Utc());
  EXPECT_THAT(Calls(), testing::AllOf(Contains("local: AddInbound used up"),
                                      Contains("local: AddAccount used up ann")));
  EXPECT_FALSE(Use());
  const auto state = [&](std::int64_t id) {
    return std::pair(StoredInbound(id).Enable, StoredInbound(id).Up);
  };
  EXPECT_EQ(state(usedUp), std::pair(true, 0L));
  EXPECT_EQ(state(expired), std::pair(false, 0L));
  EXPECT_EQ(state(byHand), std::pair(false, 0L));
  EXPECT_EQ(state(weekly), std::pair(false, 10L));
  EXPECT_EQ(State("ann"), "on, 0 bytes");
  EXPECT_EQ(State("bob"), "on, 5 bytes");
}

TEST_P(PeriodicResetsTest, ClientsAreResetOnTheirOwnDayInThePanelsZone) {
  const auto monthly = [](const char* email, std::int64_t day, std::int64_t quota, bool enable) {
    return Limited(email,
                   {.TotalGB = quota, .Enable = enable, .TrafficReset = "monthly", .TrafficResetDay = day});
  };
  const auto web = AddInbound({.Protocol = "vless"},
                              {monthly("active", 1, 0, true), monthly("used up", 1, 5, true),
                               monthly("off by hand", 1, 6, false), monthly("other day", 31, 0, true)});
  ASSERT_TRUE(Use({{"active", 5}, {"used up", 5}, {"off by hand", 5}, {"other day", 5}}));

  Now -= 9 * 3'600'000;  // still December 31st in UTC
  Traffic().PeriodicResets.Run("monthly", TimeZone::Load("Asia/Tokyo").value());
  EXPECT_EQ(State("active"), "on, 0 bytes");
  EXPECT_EQ(State("used up"), "on, 0 bytes");
  EXPECT_EQ(State("off by hand"), "off, 5 bytes");
  EXPECT_EQ(State("other day"), "on, 5 bytes");
  EXPECT_EQ(StoredInbound(web).LastTrafficResetTime, Now);
}

TEST_P(PeriodicResetsTest, ADamagedInboundCostsOthersNoReset) {
  const Client daily{.TotalGB = 5, .Enable = true, .TrafficReset = "daily"};
  const auto damaged = AddInbound({.Protocol = "vless"}, {Limited("ann", daily)});
  AddInbound({.Protocol = "vless"}, {Limited("bob", daily), Limited("eve", daily)});
  ASSERT_TRUE(Use({{"ann", 5}, {"bob", 5}, {"eve", 4}}));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{' WHERE id = ?", damaged));
  Traffic().PeriodicResets.Run("daily", TimeZone::Utc());
  EXPECT_EQ(State("bob"), "on, 0 bytes");
  EXPECT_EQ(State("eve"), "on, 0 bytes");
}

TEST_ON_BOTH_ENGINES(PeriodicResetsTest);

}  // namespace
