/*
 * Keeps one table of reset periods: functions that turn a moment into its hour or date and back,
 * and a rule for which dates begin a period. HasBegun steps through the hours or dates and asks
 * that rule. ResetChoices takes its names from the same table.
 */
#include "model/traffic/reset_periods.h"

#include <algorithm>

namespace {

constexpr UnixMs hour = 3'600'000;

UnixMs hourAt(UnixMs moment, const TimeZone& zone) {
  const CivilTime time = zone.At(moment);
  // Minutes and seconds come from the zone's clock, as some offsets aren't whole hours. At
  // 10:45:20 in a zone at +05:30, 2720 seconds are taken off.
  return (moment / 1000 - time.Minute * 60 - time.Second) * 1000;
}

// Returns the zone's date as a midnight in UTC. Whatever the zone becomes, each date then comes once.
UnixMs dateAt(UnixMs moment, const TimeZone& zone) {
  const CivilTime time = zone.At(moment);
  return TimeZone::Utc().Moment({.Year = time.Year, .Month = time.Month, .Day = time.Day});
}

UnixMs beginOfHour(UnixMs hour, const TimeZone&) { return hour; }
UnixMs midnightOf(UnixMs date, const TimeZone& zone) { return zone.Moment(TimeZone::Utc().At(date)); }

bool always(const CivilTime&, std::int64_t) { return true; }
bool onSundays(const CivilTime& date, std::int64_t) { return date.Weekday == 0; }

// A day that the month lacks means its last, and a day below 1 its first.
bool onDayOfMonth(const CivilTime& date, std::int64_t day) {
  const auto lastDay = (std::chrono::year(date.Year) / date.Month / std::chrono::last).day();
  // In April, 31 is taken as 30, so the month still has its reset.
  return date.Day == std::clamp<std::int64_t>(day, 1, static_cast<unsigned>(lastDay));
}

}  // namespace

std::span<const ResetPeriod> ResetPeriods() {
  static constexpr ResetPeriod periods[] = {{"hourly", hour, hourAt, beginOfHour, always},
                                            {"daily", 24 * hour, dateAt, midnightOf, always},
                                            {"weekly", 24 * hour, dateAt, midnightOf, onSundays},
                                            {"monthly", 24 * hour, dateAt, midnightOf, onDayOfMonth}};
  return periods;
}

bool ResetPeriod::HasBegun(UnixMs last, UnixMs current, std::int64_t resetDay) const {
  // `last` itself doesn't count, but `current` does: weekly, going from a Saturday to the Monday
  // after it finds the Sunday.
  while ((last += Length) <= current)
    if (BeginsOn(TimeZone::Utc().At(last), resetDay)) return true;
  return false;
}

const std::vector<std::string>& ResetChoices() {
  static const std::vector<std::string> choices = [] {
    std::vector<std::string> names{"never"};
    for (const ResetPeriod& period : ResetPeriods()) names.emplace_back(period.Name);
    return names;
  }();
  return choices;
}
