#include "model/traffic/renewal.h"

#include <gtest/gtest.h>

namespace {

// "2026-01-31 10:00" of the zone
UnixMs at(const char* text, const TimeZone& zone = TimeZone::Utc()) {
  CivilTime time;
  EXPECT_GE(std::sscanf(text, "%d-%d-%d %d:%d:%d", &time.Year, &time.Month, &time.Day, &time.Hour,
                        &time.Minute, &time.Second),
            5);
  return zone.Moment(time);
}

TEST(RenewalTest, FindsTheNextEnd) {
  constexpr RenewalRule monday{.ResetWeekday = 1};
  const struct {
    const char* zone;
    const char* moment;
    RenewalRule rule;
    const char* next;
  } cases[] = {
      {"UTC", "2026-01-31 10:00", {.ResetDay = 31}, "2026-02-28 00:00:00"},
      {"UTC", "2028-01-31 10:00", {.ResetDay = 31}, "2028-02-29 00:00:00"},
      {"UTC", "2026-02-28 00:00", {.ResetDay = 31}, "2026-03-31 00:00:00"},
      {"UTC", "2026-03-15 00:00", {.ResetDay = 15}, "2026-04-15 00:00:00"},
      {"UTC", "2026-03-14 23:59", {.ResetDay = 15}, "2026-03-15 00:00:00"},
      {"UTC", "2026-12-20 00:00", {.ResetDay = 15}, "2027-01-15 00:00:00"},
      {"UTC", "2026-03-20 00:00", {.ResetDay = 40}, "2026-03-31 00:00:00"},
      {"UTC", "2026-06-01 08:00", monday, "2026-06-08 00:00:00"},  // a Monday
      {"UTC", "2026-05-31 23:00", monday, "2026-06-01 00:00:00"},
      {"UTC", "2026-06-01 08:00", {.ResetWeekday = 7}, "2026-06-07 00:00:00"},
      {"UTC", "2026-06-01 08:00", {.Reset = 3}, "2026-06-04 08:00:00"},
      {"UTC", "2026-06-01 08:00", {.Reset = 3, .ResetDay = 2}, "2026-06-02 00:00:00"},
      // The clocks skip the midnight.
      {"America/Havana", "2026-03-05 00:00", {.ResetDay = 8}, "2026-03-08 01:00:00"},
      {"America/Havana", "2026-03-05 00:00", {.ResetWeekday = 7}, "2026-03-08 01:00:00"},
      // A zone that crossed the date line had no 30th, a Friday.
      {"Pacific/Apia", "2011-12-26 00:00", {.ResetWeekday = 5}, "2012-01-06 00:00:00"},
      // The clocks change in between.
      {"Europe/Berlin", "2026-03-15 23:59:59", {.Reset = 30}, "2026-04-14 23:59:59"},
      {"Europe/Berlin", "2026-10-15 23:59:59", {.Reset = 30}, "2026-11-14 23:59:59"},
      {"Europe/Berlin", "2026-10-25 01:00", monday, "2026-10-26 00:00:00"},
  };
  for (const auto& [name, moment, rule, next] : cases) {
    const TimeZone zone = TimeZone::Load(name).value();
    EXPECT_EQ(FormatTime(NextClientRenewal(at(moment, zone), rule, Calendar(zone)), zone), next)
        << name << " " << moment;
  }
}

// Who had two renewals left is served until the second of them ends, wherever his end was typed.
TEST(RenewalTest, AnEndShortlyBeforeARenewalDayUsesUpOneRenewal) {
  constexpr RenewalRule first{.ResetDay = 1}, friday{.ResetWeekday = 5}, days{.Reset = 30};
  const struct {
    const char* Panel;
    const char* Browser;  // in whose zone the end was typed
    const char* End;
    RenewalRule Rule;
    const char* Last;
  } cases[] = {
      {"UTC", "UTC", "2026-04-30 23:59:59", first, "2026-07-01 00:00:00"},
      {"UTC", "UTC", "2026-04-30 23:59:00", first, "2026-07-01 00:00:00"},
      {"UTC", "UTC", "2026-05-01 00:00:00", first, "2026-07-01 00:00:00"},
      {"UTC", "Asia/Tehran", "2026-04-30 23:59:59", first, "2026-07-01 00:00:00"},
      {"UTC", "Asia/Tehran", "2026-05-01 00:00:00", friday, "2026-05-15 00:00:00"},
      {"UTC", "Pacific/Honolulu", "2026-04-30 23:59:59", first, "2026-07-01 00:00:00"},
      {"Asia/Tehran", "UTC", "2026-05-01 00:00:00", first, "2026-07-01 00:00:00"},
      {"Asia/Tehran", "Pacific/Kiritimati", "2026-04-30 23:59:00", first, "2026-07-01 00:00:00"},
      {"Pacific/Honolulu", "Asia/Tehran", "2026-05-01 00:00:00", first, "2026-07-01 00:00:00"},
      // Berlin's clocks change in the night after that, and the day before has 25 hours.
      {"Europe/Berlin", "Asia/Tokyo", "2026-03-29 00:00:00", {.ResetDay = 29}, "2026-05-29 00:00:00"},
      {"Europe/Berlin", "Europe/Berlin", "2026-10-25 00:30:00", {.ResetDay = 26}, "2026-12-26 00:00:00"},
      // The whole day before has been paid, too.
      {"UTC", "UTC", "2026-04-30 00:00:00", first, "2026-06-01 00:00:00"},
      {"UTC", "UTC", "2026-04-30 23:59:00", days, "2026-06-29 23:59:00"},
  };
  for (const auto& [panel, browser, end, rule, last] : cases) {
    const TimeZone zone = TimeZone::Load(panel).value();
    const ClientTraffic client{.ExpiryTime = at(end, TimeZone::Load(browser).value()),
                               .Reset = rule.Reset,
                               .ResetDay = rule.ResetDay,
                               .ResetWeekday = rule.ResetWeekday,
                               .ResetMax = 2};
    const auto after = [&](UnixMs now) { return CatchUpClientRenewal(client, now, Calendar(zone)); };
    EXPECT_EQ(after(client.ExpiryTime + 1000).Renewals, 1) << panel << " " << end;
    EXPECT_EQ(FormatTime(after(at("2030-01-01 00:00")).Expiry, zone), last) << panel << " " << end;
  }
}

TEST(RenewalTest, CatchesUp) {
  constexpr std::int64_t day = 86'400'000;
  const UnixMs now = at("2026-06-01 08:00");
  const struct {
    const char* what;
    ClientTraffic client;
    UnixMs expiry;
    std::int64_t renewals;
  } cases[] = {
      {"three periods", {.ExpiryTime = now - 70 * day, .Reset = 30}, now + 20 * day, 3},
      {"as many as allowed",
       {.ExpiryTime = now - 70 * day, .Reset = 30, .ResetMax = 3, .ResetCount = 2},
       now - 40 * day,
       1},
      {"none left", {.ExpiryTime = now - day, .Reset = 30, .ResetMax = 3, .ResetCount = 3}, now - day, 0},
      {"still running", {.ExpiryTime = now + 1, .Reset = 30}, now + 1, 0},
      {"no rule", {.ExpiryTime = now - day}, now - day, 0},
      {"never ends", {.Reset = 30}, 0, 0},
      {"not begun", {.ExpiryTime = -day, .Reset = 30}, -day, 0},
      {"from the day, not from just before it",
       {.ExpiryTime = at("2026-06-01 00:00") - 500, .ResetDay = 1},
       at("2026-07-01 00:00"),
       1},
      {"a period beyond all time", {.ExpiryTime = now - day, .Reset = 1LL << 60}, now - day, 0},
  };
  for (const auto& [what, client, expiry, renewals] : cases) {
    const CaughtUp reached = CatchUpClientRenewal(client, now, Calendar(TimeZone::Utc()));
    EXPECT_EQ(reached.Expiry, expiry) << what;
    EXPECT_EQ(reached.Renewals, renewals) << what;
  }
}

}  // namespace
