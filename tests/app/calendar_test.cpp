// A year passes for a master in Tehran with nodes in UTC and Berlin.
#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "support/ports.h"

namespace {

using test::RunningPanel;

constexpr UnixMs second = 1000, day = 86'400'000;

class CalendarYearTest : public test::NodePanelsTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    if (IsSkipped()) return;
    master_ = &startIn("Asia/Tehran");
    for (const char* zone : {"UTC", "Europe/Berlin"}) {
      RunningPanel& node = startIn(zone);
      panels_.push_back(&node);
      wires_.push_back(std::make_unique<test::Wire>(node.Port));
      wires_.back()->HidesClock = true;
      nodes_.push_back(connect(*master_, request(node, wires_.back()->Port())));
    }
    panels_.push_back(master_);
  }

  void TearDown() override {
    NodePanelsTest::TearDown();
    wires_.clear();
  }

  RunningPanel& startIn(const char* zone) {
    RunningPanel& panel = StartPanel(FreshVariables(), [this] { return now_.load(); });
    EXPECT_TRUE(panel.Panel->Wings.Storage.Settings.SetString("timeLocation", zone));
    return panel;
  }

  void enforceAll() {
    for (const RunningPanel* panel : panels_) {
      panel->Panel->Wings.Traffic.PeriodicResets.Run();
      panel->Panel->Wings.Traffic.Charge.EnforceLimits();
    }
  }

  // The time is over, the charges run, and the panels hear of each other.
  void settle() {
    for (int i = 0; i < 2; ++i) {
      enforceAll();
      for (const std::int64_t node : nodes_) sync(*master_, node);
    }
  }

  std::atomic<UnixMs> now_ = 1'768'046'400'000;  // 2026-01-10 12:00
  std::vector<RunningPanel*> panels_;  // the master last
  std::vector<std::unique_ptr<test::Wire>> wires_;
  std::vector<std::int64_t> nodes_;
};

struct Rule {
  const char* Name;
  json::object Values;
  bool (*IsDueOn)(const CivilTime& date) = nullptr;  // in Tehran
  int Days = 0;  // from one end to the next, whatever the date
};

bool isFirst(const CivilTime& date) { return date.Day == 1; }
bool isMiddle(const CivilTime& date) { return date.Day == 15; }
bool isLast(const CivilTime& date) {
  const auto last = std::chrono::year(date.Year) / date.Month / std::chrono::last;
  return std::cmp_equal(date.Day, static_cast<unsigned>(last.day()));
}
bool isMonday(const CivilTime& date) { return date.Weekday == 1; }

const Rule rules[] = {{"1st", {{"resetDay", 1}}, isFirst},
                      {"15th", {{"resetDay", 15}}, isMiddle},
                      {"31st", {{"resetDay", 31}}, isLast},
                      {"weekly", {{"resetWeekday", 1}}, isMonday},
                      {"10-days", {{"reset", 10}}, nullptr, 10},
                      {"daily", {{"resetDay", 1}, {"trafficReset", "daily"}}, isFirst}};

struct Customer {
  const ::Rule* Rule = nullptr;
  UnixMs End = 0;
  std::int64_t Renewals = 0;
  int Used = 0;
};

TEST_P(CalendarYearTest, NobodyGetsADayOrAQuotaMoreOrLessThanTheMastersCalendarSays) {
  const TimeZone tehran = TimeZone::Load("Asia/Tehran").value();
  const auto daysAfter = [&](const CivilTime& date, int days) {
    return tehran.Moment({.Year = date.Year, .Month = date.Month, .Day = date.Day + days});
  };
  const auto nextEnd = [&](const Rule& rule, const CivilTime& date) {
    int days = rule.IsDueOn ? 1 : rule.Days;
    while (rule.IsDueOn && !rule.IsDueOn(tehran.At(daysAfter(date, days)))) ++days;
    return daysAfter(date, days);
  };

  const std::int64_t here = addInbound(*master_, "here", test::FreePort());
  const std::int64_t utc = addInbound(*master_, "utc", test::FreePort(), nodes_[0]);
  const std::int64_t berlin = addInbound(*master_, "berlin", test::FreePort(), nodes_[1]);
  settle();
  std::map<std::string, Customer> customers;
  const std::pair<const char*, json::array> places[] = {
      {"utc", {utc}}, {"nodes", {utc, berlin}}, {"all", {here, utc, berlin}}};
  for (const auto& [place, inbounds] : places)
    for (const Rule& rule : rules) {
      const std::string email = fmt::format("{}-{}", place, rule.Name);
      const UnixMs end = nextEnd(rule, tehran.At(now_)) - second;  // the day before, as a page stores it
      json::object client = rule.Values;
      client.insert({{"email", email}, {"enable", true}, {"expiryTime", end}});
      call(*master_, "/clients/add", {{"client", client}, {"inboundIds", inbounds}});
      customers[email] = {&rule, end};
    }

  const auto check = [&](const char* when) {
    settle();
    std::vector<std::string> expected;
    for (const auto& [email, customer] : customers)
      expected.push_back(
          fmt::format("{}: {} until {}, {} used", email, customer.Renewals, customer.End, customer.Used));
    ASSERT_THAT(column(*master_,
                       "SELECT email || ': ' || reset_count || ' until ' || expiry_time || ', ' || "
                       "(up + down) || ' used' FROM client_traffics WHERE enable ORDER BY email"),
                testing::UnorderedElementsAreArray(expected))
        << when << " " << FormatTime(now_, tehran);
  };
  check("at the beginning");
  for (const UnixMs end = now_ + 365 * day; now_ < end && !HasFatalFailure();) {
    const CivilTime today = tehran.At(daysAfter(tehran.At(now_), 1));
    now_ = daysAfter(today, 0) + 3 * second;
    for (auto& [email, customer] : customers) {
      const Rule& rule = *customer.Rule;
      if (rule.Values.contains("trafficReset")) customer.Used = 0;
      if (rule.IsDueOn ? !rule.IsDueOn(today) : customer.End > now_) continue;
      ++customer.Renewals;
      customer.End = rule.IsDueOn ? nextEnd(rule, today) : customer.End + rule.Days * day;
      customer.Used = 0;
    }
    if (!isFirst(today) && !isMiddle(today) && !isLast(today)) continue;
    check("midnight in Tehran");
    std::vector<ClientTraffic> traffic;
    for (auto& [email, customer] : customers) {
      traffic.push_back({.Email = email, .Up = 7});
      customer.Used += 7;
    }
    ASSERT_TRUE(panels_[0]->Panel->Wings.Traffic.Charge.AddTraffic({}, traffic));
    now_ += 4 * 60 * 60 * second;  // in Berlin and in UTC, too
    check("midnight elsewhere");
  }
}

TEST_P(CalendarYearTest, WhatIsUsedAfterAResetCountsThoughTheNodeWasCutOffMeanwhile) {
  const std::int64_t utc = addInbound(*master_, "utc", test::FreePort(), nodes_[0]);
  settle();
  call(*master_, "/clients/add",
       {{"client", {{"email", "ann"}, {"enable", true}, {"trafficReset", "daily"}}}, {"inboundIds", {utc}}});
  settle();
  const auto use = [&](std::int64_t bytes) {
    EXPECT_TRUE(panels_[0]->Panel->Wings.Traffic.Charge.AddTraffic({}, {{.Email = "ann", .Up = bytes}}));
    settle();
    return column(*master_, "SELECT CAST(up AS TEXT) FROM client_traffics");
  };
  EXPECT_THAT(use(50), testing::ElementsAre("50"));
  wires_[0]->Now = test::Wire::State::CutOff;
  use(5);
  now_ += day;
  EXPECT_THAT(use(0), testing::ElementsAre("0"));
  use(70);
  wires_[0]->Now = test::Wire::State::Sound;
  now_ += 60 * second;
  probe(nodes_[0]);
  EXPECT_THAT(use(1), testing::ElementsAre("71"));
}

// The main server goes down before midnight, and a new one takes its place right after it, with a backup in
// which everybody has used up his quota.
TEST_P(CalendarYearTest, WhoeverANodeHasResetSinceTheBackupIsNotSwitchedOffForGood) {
  const std::int64_t utc = addInbound(*master_, "utc", test::FreePort(), nodes_[0]);
  const std::int64_t berlin = addInbound(*master_, "berlin", test::FreePort(), nodes_[1]);
  settle();
  const std::pair<const char*, json::array> places[] = {
      {"ann", {utc}}, {"ben", {utc, berlin}}, {"eve", {berlin}}};
  for (const auto& [email, inbounds] : places)
    call(*master_, "/clients/add",
         {{"client",
           {{"email", email},
            {"enable", true},
            {"totalGB", 100},
            {"trafficReset", "monthly"},
            {"trafficResetDay", 1}}},
          {"inboundIds", inbounds}});
  settle();
  const auto useAll = [&] {
    for (const std::size_t node : {0, 1})
      EXPECT_TRUE(panels_[node]->Panel->Wings.Traffic.Charge.AddTraffic(
          {}, {{.Email = "ann", .Up = 120}, {.Email = "ben", .Up = 60}, {.Email = "eve", .Up = 120}}));
    settle();
    settle();
  };
  const auto off = [](const RunningPanel& panel) {
    return column(panel, "SELECT email || ended_by FROM client_traffics WHERE NOT enable ORDER BY email");
  };
  useAll();
  EXPECT_THAT(off(*master_), testing::ElementsAre("annquota", "benquota", "evequota"));
  const std::string backup = backUp(*master_);

  now_ = TimeZone::Load("Asia/Tehran")->Moment({.Year = 2026, .Month = 2, .Day = 1}) + 3 * second;
  panels_.pop_back();
  enforceAll();
  RunningPanel& spare = startIn("Asia/Tehran");
  restoreOnThePage(spare, backup, master_->Authorization);
  master_ = &spare;
  panels_.push_back(master_);
  call(*master_, "/server/takeOver", {});  // rather than to wait for half a minute
  for (int i = 0; i < 4; ++i) settle();
  for (const RunningPanel* panel : panels_) EXPECT_THAT(off(*panel), testing::IsEmpty());

  useAll();
  EXPECT_THAT(off(*master_), testing::ElementsAre("annquota", "benquota", "evequota"));
  now_ += 28 * day;
  for (int i = 0; i < 4; ++i) settle();
  for (const RunningPanel* panel : panels_) EXPECT_THAT(off(*panel), testing::IsEmpty());
}

// It passes through the same statements on PostgreSQL, which would only take longer.
INSTANTIATE_TEST_SUITE_P(, CalendarYearTest, testing::Values(test::Engine::Sqlite));

}  // namespace
