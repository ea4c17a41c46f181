/*
 * Works out when a client's time ends next under a monthly, weekly or every-so-many-days rule.
 * CatchUpClientRenewal steps from the stored expiry towards the present: each step first moves the
 * expiry to the day for which it stands, then asks NextClientRenewal for the one after.
 * Throughout, a result no later than the input means that there is no renewal.
 */
#include "model/traffic/renewal.h"

namespace {

constexpr std::int64_t day = 86'400'000;

// A date's first instant: midnight, or what the clocks jump to where they skip it.
UnixMs beginOf(const CivilTime& date, const TimeZone& zone) {
  return zone.Moment({.Year = date.Year, .Month = date.Month, .Day = date.Day});
}

int daysInMonth(int year, int month) {
  const auto last = std::chrono::year(year) / month / std::chrono::last;
  return static_cast<int>(static_cast<unsigned>(last.day()));
}

UnixMs nextCalendarRenewal(UnixMs moment, std::int64_t resetDay, const TimeZone& zone) {
  const auto wanted = static_cast<int>(std::clamp<std::int64_t>(resetDay, 1, 31));
  CivilTime date = zone.At(moment);
  date.Day = std::min(wanted, daysInMonth(date.Year, date.Month));
  if (const UnixMs begin = beginOf(date, zone); begin > moment) return begin;
  // December carries over: 12 / 12 adds a year, and 12 % 12 + 1 is January. The day is fitted
  // again from `wanted`, so day 31 gives 28 or 29 February, and then 31 March.
  date.Year += date.Month / 12;
  date.Month = date.Month % 12 + 1;
  date.Day = std::min(wanted, daysInMonth(date.Year, date.Month));
  return beginOf(date, zone);
}

// If the time zone skipped the whole date, the renewal moves to the following week.
UnixMs nextWeeklyRenewal(UnixMs moment, std::int64_t resetWeekday, const TimeZone& zone) {
  const auto wanted = static_cast<int>(std::clamp<std::int64_t>(resetWeekday, 1, 7));
  CivilTime date = zone.At(moment);
  // The remainder makes Sunday as 7 equal to Sunday as 0. From Wednesday to Monday it is (1 - 3 +
  // 7) % 7 = 5 days; the same weekday gives 0, which means a full week.
  const int ahead = (wanted - date.Weekday + 7) % 7;
  date.Day += ahead ? ahead : 7;
  for (int week = 0; week < 8; ++week, date.Day += 7) {
    const UnixMs begin = beginOf(date, zone);
    if (begin > moment && zone.At(begin).Weekday == wanted % 7) return begin;
  }
  return moment;
}

UnixMs nextRenewal(UnixMs moment, const RenewalRule& rule, const Calendar& calendar) {
  if (rule.ResetDay > 0) return nextCalendarRenewal(moment, rule.ResetDay, calendar.Zone());
  if (rule.ResetWeekday > 0) return nextWeeklyRenewal(moment, rule.ResetWeekday, calendar.Zone());
  // Dividing instead of multiplying keeps a huge Reset from overflowing.
  const bool isPossible = rule.Reset > 0 && rule.Reset <= (LatestRenewal - moment) / day;
  return isPossible ? calendar.DaysAfter(moment, rule.Reset) : moment;
}

}  // namespace

RenewalRule RenewalRuleOf(const ClientTraffic& client) {
  return {client.Reset, client.ResetDay, client.ResetWeekday};
}

bool HasRenewalsLeft(const ClientTraffic& client) {
  return RenewalRuleOf(client).IsSet() && (client.ResetMax <= 0 || client.ResetCount < client.ResetMax);
}

UnixMs NextClientRenewal(UnixMs moment, const RenewalRule& rule, const Calendar& calendar) {
  if (moment > LatestRenewal) return moment;
  const UnixMs next = nextRenewal(moment, rule, calendar);
  return next > LatestRenewal ? moment : next;
}

UnixMs CanonicalRenewalExpiry(UnixMs expiry, const RenewalRule& rule, const Calendar& calendar) {
  if (rule.ResetDay <= 0 && rule.ResetWeekday <= 0) return expiry;
  const UnixMs next = NextClientRenewal(expiry, rule, calendar);
  // With ResetDay 15, 23:59 on the 14th becomes midnight of the 15th, while midnight of the 14th
  // stays as it is.
  return expiry < next && expiry > calendar.DaysAfter(next, -1) ? next : expiry;
}

// A client is renewed when his time is over, even if that is a while before the day for which it stands.
CaughtUp CatchUpClientRenewal(const ClientTraffic& client, UnixMs now, const Calendar& calendar) {
  const CaughtUp unchanged{.Expiry = client.ExpiryTime};
  const RenewalRule rule = RenewalRuleOf(client);
  if (!rule.IsSet() || client.ExpiryTime <= 0) return unchanged;
  CaughtUp reached = unchanged;
  while (reached.Expiry < now) {
    if (client.ResetMax > 0 && client.ResetCount + reached.Renewals >= client.ResetMax) break;
    const UnixMs end = CanonicalRenewalExpiry(reached.Expiry, rule, calendar);
    const UnixMs next = NextClientRenewal(end, rule, calendar);
    // Without progress the loop would not end. Renewals counted so far are dropped, too.
    if (next <= end) return unchanged;
    reached = {next, reached.Renewals + 1};
  }
  return reached;
}
