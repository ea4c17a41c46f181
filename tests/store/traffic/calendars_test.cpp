/*
 * Checks by which time zone and clock a node counts when one or more masters tell it theirs.
 * Tell() and Take() store a master's calendar through the writer, and Zones() reads back what then
 * holds for three inbounds and the pages. Time passes only as the tests move Now.
 */
#include "store/traffic/calendars.h"

#include "store/clients_fixture.h"

namespace {

constexpr UnixMs day = 86'400'000;

class CalendarsTest : public test::ClientsTest {
 protected:
  void SetUp() override {
    ClientsTest::SetUp();
    // A skip in the base's SetUp() returns from that function only, so without this check the
    // lines below would still run.
    if (IsSkipped()) return;
    settings_.emplace(Database(), Writer(), codec_, environment_);
    ASSERT_TRUE(settings_->SetString("timeLocation", "Europe/Berlin"));
  }

  // Returns the zone by which the master's inbounds go here from now on.
  std::string Tell(const char* master, const char* zone, std::vector<std::int64_t> inbounds) {
    // The members are initialized in the order written, so empty() is asked before the list is
    // moved away.
    const store::MasterCalendar told{.MasterGuid = master,
                                     .TimeZone = zone,
                                     .LeadsAll = inbounds.empty(),
                                     .Inbounds = std::move(inbounds)};
    return Take(told);
  }

  std::string Take(const store::MasterCalendar& told) {
    return Writer()
        .Run([&](store::Write& write) { return store::TakeCalendar(write, *settings_, told); })
        .value();
  }

  store::Calendars Read() { return store::Calendars::Read(Database(), *settings_, Now).value(); }

  // Those of the inbounds 1, 2 and 3, and that of the pages.
  std::string Zones() {
    const auto calendars = Read();
    std::string zones;
    for (const std::int64_t id : {1, 2, 3}) zones += calendars.Of(calendars.LeaderOf(id)).Zone().Name() + " ";
    return zones + calendars.Main().Zone().Name();
  }

 private:
  const Codec codec_;
  const Environment environment_{{}};
  std::optional<store::Settings> settings_;
};

TEST_P(CalendarsTest, OfSeveralMastersANodeKeepsToOneUntilItComesNoMore) {
  EXPECT_EQ(Zones(), "Europe/Berlin Europe/Berlin Europe/Berlin Europe/Berlin");
  EXPECT_EQ(Tell("ann's", "Asia/Tehran", {1}), "Asia/Tehran");
  EXPECT_EQ(Tell("ben's", "Asia/Tokyo", {2}), "Asia/Tehran");
  // Inbound 2 is ben's, but goes by the zone of ann's, who came first. Inbound 3 and the pages
  // have no master yet and keep the node's own setting.
  EXPECT_EQ(Zones(), "Asia/Tehran Asia/Tehran Europe/Berlin Europe/Berlin");
  EXPECT_EQ(Tell("ann's", "UTC", {1, 3}), "UTC");
  EXPECT_EQ(Zones(), "UTC UTC UTC Europe/Berlin");

  Now -= 40'000;  // the clock is set back
  EXPECT_EQ(Zones(), "UTC UTC UTC Europe/Berlin");
  Now += 29 * day;
  EXPECT_EQ(Tell("ben's", "Asia/Tokyo", {}), "UTC");
  EXPECT_EQ(Zones(), "UTC UTC UTC UTC");
  // Ann's was last heard 31 days less 40 seconds ago and no longer counts, while at 29 days she
  // still did. Ben's told his zone two days ago and takes over.
  Now += 2 * day;
  EXPECT_EQ(Zones(), "Asia/Tokyo Asia/Tokyo Asia/Tokyo Asia/Tokyo");
  EXPECT_EQ(Tell("ann's", "UTC", {1}), "Asia/Tokyo");
  EXPECT_EQ(Tell("ben's", "Mars/Olympus", {}), "UTC");
  Now += 31 * day;
  EXPECT_EQ(Zones(), "Europe/Berlin Europe/Berlin Europe/Berlin Europe/Berlin");
}

TEST_P(CalendarsTest, TheMastersClockCountsForWhatHeLeads) {
  // 3600 seconds become 3,600,000 ms taken off Now for inbound 1. Inbound 2 has no leader and
  // keeps the node's own time.
  Take({.MasterGuid = "ann's", .TimeZone = "UTC", .Inbounds = {1}, .ClockAheadSecs = 3600});
  const auto calendars = Read();
  EXPECT_EQ(calendars.TimeOf(calendars.LeaderOf(1), Now), Now - 3'600'000);
  EXPECT_EQ(calendars.TimeOf(calendars.LeaderOf(2), Now), Now);
}

TEST_ON_BOTH_ENGINES(CalendarsTest);

}  // namespace
