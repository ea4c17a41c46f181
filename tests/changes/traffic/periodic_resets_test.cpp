/*
 * Runs the job for periodic traffic resets against a clock that the tests move, and checks who
 * goes back to 0 bytes. A test makes inbounds and clients with a reset period, runs the job once,
 * charges traffic, moves Now and runs it again. The first run is needed as a starting point, since
 * a job with no earlier run to compare with resets nobody. The tests then vary what makes a reset
 * due: time zones, missed dates, a doubtful clock, a clock set back and the calendar of a master.
 */
#include <sstream>

#include "base/text/text.h"
#include "changes/traffic/traffic_fixture.h"

namespace {

constexpr UnixMs minute = 60'000;

class PeriodicResetsTest : public test::TrafficTest {
 protected:
  void Run() { Traffic().PeriodicResets.Run(); }

  // "2026-01-31 14:05" in UTC
  static UnixMs At(const std::string& text) {
    // The format has no seconds, so they stay at the 0 set here. timegm reads the fields as UTC
    // whatever the zone of the machine.
    std::tm time{};
    std::istringstream(text) >> std::get_time(&time, "%Y-%m-%d %H:%M");
    return UnixMs{timegm(&time)} * 1000;
  }
};

TEST_P(PeriodicResetsTest, AnInboundIsResetWithItsClientsAndOnlyItsQuotaIsForgiven) {
  // Every inbound starts with 10 bytes used, so a Total of 10 is used up and one of 11 isn't. The
  // static counter keeps the ports apart.
  const auto add = [&](Inbound inbound, const std::vector<Client>& clients = {}) {
    static std::int64_t port = 20'000;
    inbound.Up = 10;
    inbound.Protocol = "vless";
    inbound.Port = ++port;
    return AddInbound(inbound, clients);
  };
  const auto usedUp = add({.Total = 10, .TrafficReset = "daily", .Tag = "used up"},
                          {Limited("ann", {.TotalGB = 5, .Enable = true})});
  // Off for two reasons, quota and expiry. The reset takes away only the first, so it must stay
  // off with 0 bytes.
  const auto expired = add({.Total = 10, .ExpiryTime = Now - 1000, .TrafficReset = "daily"});
  // One byte short of its quota, so the switch by hand is the only reason it is off.
  const auto byHand = add({.Total = 11, .TrafficReset = "daily"});
  const auto weekly = add({.Total = 10, .TrafficReset = "weekly"}, {Named("bob")});
  ASSERT_TRUE(Changes().Inbounds.SetInboundEnable(byHand, false));
  Run();
  ASSERT_TRUE(Use({{"ann", 5}, {"bob", 5}}));
  // Called for its effect alone: restarts that came before are taken here, so the 1 expected below
  // belongs to the reset.
  RestartsAtOnce();

  Now += test::Day;  // a Friday begins
  Run();
  EXPECT_EQ(RestartsAtOnce(), 1) << "the core must get the inbound back";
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

TEST_P(PeriodicResetsTest, OnlyWhoIsOnOrUsedUpIsResetOnACycleOfHisOwn) {
  const auto monthly = [](const char* email, std::int64_t quota, bool enable) {
    return Limited(email,
                   {.TotalGB = quota, .Enable = enable, .TrafficReset = "monthly", .TrafficResetDay = 1});
  };
  // Each uses 5 bytes below. That exhausts the quota of 5 but not the one of 6, so the last client
  // is off only by hand.
  const auto web = AddInbound({.Protocol = "vless"}, {monthly("active", 0, true), monthly("used up", 5, true),
                                                      monthly("off by hand", 6, false)});
  ASSERT_TRUE(Use({{"active", 5}, {"used up", 5}, {"off by hand", 5}}));
  Run();
  // No month is longer than 31 days, so a 1st has come whatever date the test starts on.
  Now += 31 * test::Day;
  Run();
  EXPECT_EQ(State("active"), "on, 0 bytes");
  EXPECT_EQ(State("used up"), "on, 0 bytes");
  EXPECT_EQ(State("off by hand"), "off, 5 bytes");
  // The inbound has no period itself; a reset of its clients stamps it all the same.
  EXPECT_EQ(StoredInbound(web).LastTrafficResetTime, Now);
}

// The panel runs until the first moment, and again from the second.
TEST_P(PeriodicResetsTest, AMissedResetIsMadeOnce) {
  // The emails double as the words in the Reset column below, which lists them in this order.
  const std::pair<std::string, Client> clients[] = {
      {"hourly", {.TrafficReset = "hourly"}},
      {"daily", {.TrafficReset = "daily"}},
      {"weekly", {.TrafficReset = "weekly", .TrafficResetDay = 1}},
      {"on the 1st", {.TrafficReset = "monthly", .TrafficResetDay = 1}},
      {"on the 15th", {.TrafficReset = "monthly", .TrafficResetDay = 15}},
      {"on the 31st", {.TrafficReset = "monthly", .TrafficResetDay = 31}},
  };
  for (const ResetPeriod& period : ResetPeriods())
    ASSERT_TRUE(std::ranges::any_of(clients, [&](auto& one) {
      return one.second.TrafficReset == period.Name;
    })) << "Add a client for the new period";
  std::vector<Client> entries;
  for (auto [email, limits] : clients) {
    limits.Enable = true;
    entries.push_back(Limited(email, limits));
  }
  AddInbound({.Protocol = "vless"}, entries);

  // Each row is a run at Until and another at From, both given in UTC. Day 1 of the week is a
  // Sunday, as 2026-02-01 and 2026-02-15 are. The client on the 31st is reset on 2026-02-28, the
  // last day of a shorter month. In Asia/Tokyo, 14:55 and 15:05 UTC are 23:55 and 00:05, so a new
  // day begins between them.
  const struct {
    const char *Until, *From, *Reset;
    const char* Zone = "UTC";
    // Falls back on the row's own Zone, which works because Zone is declared first. After a move
    // from UTC to America/New_York, 05:05 UTC is 00:05 on a date that has had its reset, so only
    // the hour counts.
    const char* NextZone = Zone;
  } cases[] = {
      {"2026-01-10 12:10", "2026-01-10 12:50", ""},
      {"2026-01-10 12:50", "2026-01-10 13:00", "hourly"},
      {"2026-01-31 23:59", "2026-02-01 00:05", "hourly, daily, weekly, on the 1st"},
      {"2026-02-27 12:00", "2026-02-28 09:00", "hourly, daily, on the 31st"},
      {"2026-02-13 12:00", "2026-02-18 09:00", "hourly, daily, weekly, on the 15th"},
      {"2026-01-02 12:00", "2027-03-04 09:00", "hourly, daily, weekly, on the 1st, on the 15th, on the 31st"},
      {"2026-01-31 14:55", "2026-01-31 15:05", "hourly, daily, weekly, on the 1st", "Asia/Tokyo"},
      {"2026-01-31 14:55", "2026-01-31 15:05", "hourly", "UTC"},
      {"2026-01-10 18:20", "2026-01-10 18:35", "hourly, daily, weekly", "Asia/Kolkata"},
      // Chile's clocks skip this midnight.
      {"2026-09-06 03:55", "2026-09-06 04:05", "hourly, daily, weekly", "America/Santiago"},
      // A date that has had its reset comes again, and another begins early.
      {"2026-02-01 00:05", "2026-02-01 00:50", "", "UTC", "America/New_York"},
      {"2026-02-01 04:50", "2026-02-01 05:05", "hourly", "UTC", "America/New_York"},
      {"2026-01-31 15:05", "2026-01-31 15:10", "daily, weekly, on the 1st", "UTC", "Asia/Tokyo"},
      {"2026-01-10 12:05", "2026-01-10 12:45", "", "UTC", "Asia/Kolkata"},
      // The clock was ahead.
      {"2026-02-01 00:05", "2026-01-31 23:00", ""},
      {"2026-05-20 12:00", "2026-02-01 00:05", ""},
  };
  for (const auto& one : cases) {
    // Forgets what earlier rows have recorded, so each row has a starting point of its own.
    ASSERT_TRUE(Database().Execute("DELETE FROM settings WHERE key LIKE '%ResetMade'"));
    ASSERT_TRUE(Settings().SetString("timeLocation", one.Zone));
    Now = At(one.Until);
    Run();
    // Set after the first run, so that a 0 below can only come from the second.
    ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 5"));
    ASSERT_TRUE(Settings().SetString("timeLocation", one.NextZone));
    Now = At(one.From);
    Run();
    std::vector<std::string> reset;
    for (const auto& [email, limits] : clients)
      if (Row(email).Up == 0) reset.push_back(email);
    EXPECT_EQ(Join(reset, ", "), one.Reset) << one.Until << " to " << one.From << " in " << one.NextZone;

    ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 5"));
    // This needs a From whose next minute is in the same hour: 12:50 becomes 12:51, but a row at
    // 12:59 would rightly get its hourly reset here and fail.
    Now += minute;
    Run();
    for (const auto& [email, limits] : clients) EXPECT_EQ(Row(email).Up, 5) << "again: " << email;
  }
}

TEST_P(PeriodicResetsTest, ANodeIsAskedForAResetAsOfWhenItWasDue) {
  const std::int64_t node = AddNode();
  AddInbound({.TrafficReset = "daily", .Protocol = "vless", .Tag = "daily", .NodeID = node}, {Named("bob")});
  AddInbound({.Protocol = "vless", .Tag = "other", .NodeID = node},
             {Limited("ann", {.Enable = true, .TrafficReset = "daily"})});
  ASSERT_TRUE(Settings().SetString("timeLocation", "Asia/Tokyo"));
  // In Tokyo this is 21:00 and then 08:00 of the next day, so its midnight, 15:00 UTC, passes
  // between the runs.
  for (const char* now : {"2026-01-10 12:00", "2026-01-10 23:00"}) {
    Now = At(now);
    Run();
  }
  // The column holds nanoseconds, and the division gives milliseconds. Expected is 15:00, when the
  // reset was due, not 23:00, when the job got to it.
  const auto queued =
      Database().Query<std::string, UnixMs>("SELECT email, queued_at / 1000000 FROM node_pending_resets");
  const UnixMs midnight = At("2026-01-10 15:00");
  EXPECT_THAT(queued.value(),
              testing::UnorderedElementsAre(std::tuple("ann", midnight), std::tuple("bob", midnight)));
}

TEST_P(PeriodicResetsTest, AResetWaitsUntilItsTimeIsCertain) {
  AddInbound({.Protocol = "vless"}, {Limited("ann", {.Enable = true, .TrafficReset = "daily"})});
  const UnixMs midnight = Now + test::Day;
  const auto isReset = [&] {
    EXPECT_TRUE(Database().Execute("UPDATE client_traffics SET up = 5"));
    Run();
    return Row("ann").Up == 0;
  };
  EXPECT_FALSE(isReset());
  // In both, the second time lies before midnight and the third is midnight itself, so the new day
  // may not have begun and the reset has to wait.
  for (const Present& present : {Present(midnight, midnight - minute, midnight),
                                 Present(midnight - 5 * test::Day, midnight - 5 * test::Day, midnight)}) {
    Doubt = present;
    EXPECT_FALSE(isReset());
  }
  Doubt.reset();
  Now = midnight + 5 * minute;
  EXPECT_TRUE(isReset());
  EXPECT_FALSE(isReset());
}

TEST_P(PeriodicResetsTest, AClockThatWasSetBackBringsNoSecondReset) {
  AddInbound(
      {.Protocol = "vless"},
      {Limited("ann", {.TotalGB = 5, .Enable = true, .TrafficReset = "monthly", .TrafficResetDay = 1})});
  const auto stateAt = [&](const char* now) {
    Now = At(now);
    Run();
    return State("ann");
  };
  EXPECT_EQ(stateAt("2026-12-20 12:00"), "on, 0 bytes");
  Use({{"ann", 5}});
  EXPECT_EQ(stateAt("2027-01-15 12:00"), "on, 0 bytes");
  Use({{"ann", 5}});
  // The clock goes back over the 1st of January. The runs on the 30th and 31st must not lower what
  // is remembered, or January's reset would be made again on the 15th.
  EXPECT_EQ(stateAt("2026-12-30 12:00"), "off, 5 bytes");
  EXPECT_EQ(stateAt("2026-12-31 12:00"), "off, 5 bytes");
  EXPECT_EQ(stateAt("2027-01-15 12:10"), "off, 5 bytes");
  EXPECT_EQ(stateAt("2027-02-01 00:01"), "on, 0 bytes");
}

// What has failed is tried again, and what was done isn't done twice.
TEST_P(PeriodicResetsTest, ADamagedInboundCostsOthersNoReset) {
  const Client daily{.TotalGB = 5, .Enable = true, .TrafficReset = "daily"};
  const auto damaged = AddInbound({.Protocol = "vless"}, {Limited("ann", daily)});
  AddInbound({.Protocol = "vless"}, {Limited("bob", daily), Limited("eve", daily)});
  Run();
  ASSERT_TRUE(Use({{"ann", 5}, {"bob", 5}, {"eve", 4}}));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{' WHERE id = ?", damaged));
  Now += test::Day;
  Run();
  EXPECT_EQ(State("bob"), "on, 0 bytes");
  EXPECT_EQ(State("eve"), "on, 0 bytes");
}

// The panel is a node in UTC, and its master in Tehran leads one of its inbounds.
TEST_P(PeriodicResetsTest, WhatAMasterLeadsIsResetAtItsMidnight) {
  const auto daily = [](const char* email) {
    return Limited(email, {.Enable = true, .TrafficReset = "daily"});
  };
  const auto led =
      AddInbound({.TrafficReset = "daily", .Protocol = "vless"}, {Named("led"), daily("on both")});
  AddInbound({.Protocol = "vless"}, {daily("own"), daily("on both")});
  ASSERT_TRUE(Settings().SetString("timeLocation", "UTC"));
  Now = At("2026-01-10 12:00");
  ASSERT_TRUE(Writer().Run([&](store::Write& write) {
    return store::TakeCalendar(write, Settings(),
                               {.MasterGuid = "m", .TimeZone = "Asia/Tehran", .Inbounds = {led}});
  }));
  Run();
  // Midnight in Tehran is 20:30 UTC. The client on both inbounds follows the master's calendar and
  // isn't reset again at 00:00 UTC, when the panel's own client is.
  for (const auto& [time, reset] : {std::pair("2026-01-10 20:29", ""),
                                    {"2026-01-10 20:31", "led on both"},
                                    {"2026-01-10 23:59", ""},
                                    {"2026-01-11 00:01", "own"},
                                    {"2026-01-11 20:31", "led on both"}}) {
    ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 5"));
    Now = At(time);
    Run();
    const auto emails =
        Database()
            .Query<std::string>("SELECT email FROM client_traffics WHERE up = 0 ORDER BY email")
            .value();
    EXPECT_EQ(Join(emails, " "), reset) << time;
  }
}

TEST_ON_BOTH_ENGINES(PeriodicResetsTest);

}  // namespace
