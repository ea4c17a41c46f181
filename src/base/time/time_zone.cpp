/*
 * Converts between Unix milliseconds and the fields of a wall clock, with offsets from the date
 * library. A TimeZone holds the library's zone as an untyped pointer, which keeps the library out
 * of the header; null means UTC and an offset of 0. At adds the offset and Moment subtracts it,
 * and both formatters build on At.
 */
#include "base/time/time_zone.h"

#include <cstdlib>

#define USE_OS_TZDB 1  // as the library was built
#include <date/tz.h>

#include "base/logging/logger.h"

using std::chrono::seconds;

namespace {

// Callers test for null first, as UTC has no zone object.
const date::time_zone& zoneOf(const void* zone) { return *static_cast<const date::time_zone*>(zone); }

const void* findLocalZone() {
  try {
    const char* wanted = std::getenv("TZ");
    if (!wanted || !*wanted) return date::current_zone();
    // POSIX allows a colon in front of the name, as in ":Europe/Berlin".
    return date::locate_zone(*wanted == ':' ? wanted + 1 : wanted);
  } catch (const std::exception& error) {
    logger::Warning("the machine's time zone is unknown, using UTC: {}", error.what());
    return nullptr;
  }
}

}  // namespace

TimeZone::TimeZone() {
  // Looked up once per process, so a later change of TZ has no effect and the warning isn't
  // repeated.
  static const void* const local = findLocalZone();
  zone_ = local;
}

TimeZone TimeZone::Utc() { return TimeZone(nullptr); }

Result<TimeZone> TimeZone::Load(std::string_view name) {
  if (name == "Local") return TimeZone();
  if (name.empty() || name == "UTC") return Utc();
  try {
    return TimeZone(date::locate_zone(std::string(name)));
  } catch (const std::exception&) {
    return Fail("unknown time zone {}", name);
  }
}

CivilTime TimeZone::At(UnixMs moment) const {
  // Rounds down before 1970 too: -1 ms is 23:59:59 of the day before, not 00:00:00.
  const date::sys_seconds utc(std::chrono::floor<seconds>(std::chrono::milliseconds(moment)));
  const seconds offset = zone_ ? zoneOf(zone_).get_info(utc).offset : seconds(0);
  const auto local = utc + offset;
  const auto day = std::chrono::floor<std::chrono::days>(local);
  const std::chrono::year_month_day date(day);
  const std::chrono::hh_mm_ss time(local - day);
  return {.Year = static_cast<int>(date.year()),
          .Month = static_cast<int>(static_cast<unsigned>(date.month())),
          .Day = static_cast<int>(static_cast<unsigned>(date.day())),
          .Hour = static_cast<int>(time.hours().count()),
          .Minute = static_cast<int>(time.minutes().count()),
          .Second = static_cast<int>(time.seconds().count()),
          .Weekday = static_cast<int>(std::chrono::weekday(day).c_encoding())};
}

UnixMs TimeZone::Moment(const CivilTime& time) const {
  using namespace std::chrono;
  // Months carry into the year here, and days are added as a plain count below: month 13 is the
  // next January, day 0 the last day of the month before.
  const auto month = year(time.Year) / January + months(time.Month - 1);
  const seconds local = sys_days(month / 1).time_since_epoch() + days(time.Day - 1) + hours(time.Hour) +
                        minutes(time.Minute) + seconds(time.Second);
  // `first` is what holds before a change of the clocks.
  const seconds offset = zone_ ? zoneOf(zone_).get_info(date::local_seconds(local)).first.offset : seconds(0);
  // If clocks go from +1 to +2 at 02:00, 02:30 is taken with +1. That is 01:30 UTC, which the zone
  // shows as 03:30.
  return milliseconds(local - offset).count();
}

std::string TimeZone::Name() const { return zone_ ? zoneOf(zone_).name() : "UTC"; }

std::string FormatTime(UnixMs moment, const TimeZone& zone) {
  const CivilTime time = zone.At(moment);
  return fmt::format("{:04}-{:02}-{:02} {:02}:{:02}:{:02}", time.Year, time.Month, time.Day, time.Hour,
                     time.Minute, time.Second);
}

std::string FormatRfc3339(UnixMs moment, const TimeZone& zone) {
  const CivilTime time = zone.At(moment);
  // The remainder is negative before 1970. -250 becomes 750, which fits the second that At rounded
  // down to.
  const auto fraction = (moment % 1000 + 1000) % 1000;
  std::string text = fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", time.Year, time.Month, time.Day,
                                 time.Hour, time.Minute, time.Second);
  // Padded to three digits before zeros are cut off: 50 ms are ".050", then ".05".
  if (fraction) text += fmt::format(".{:03}", fraction);
  while (fraction && text.back() == '0') text.pop_back();
  // Reading the local fields as UTC and subtracting the real moment leaves the offset. The
  // fraction goes first, as the fields have none. For +03:30 this gives 210.
  const auto minutes = (TimeZone::Utc().Moment(time) - (moment - fraction)) / 60'000;
  if (minutes == 0) return text + "Z";
  // The sign is written apart from the hours, as -30 minutes have 0 hours and would lose it.
  return text + fmt::format("{}{:02}:{:02}", minutes < 0 ? '-' : '+', std::abs(minutes) / 60,
                            std::abs(minutes) % 60);
}
