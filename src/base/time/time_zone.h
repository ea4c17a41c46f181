// Time zones from the system's tzdata, as copyable values.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"
#include "base/time/time.h"

// A moment as a wall clock of the zone shows it.
struct CivilTime {
  int Year = 1970;
  int Month = 1;  // 1 to 12
  int Day = 1;
  int Hour = 0;
  int Minute = 0;
  int Second = 0;
  int Weekday = 4;  // 0 is Sunday; ignored by TimeZone::Moment
};

class TimeZone {
 public:
  // The machine's zone, or UTC if that is unknown.
  TimeZone();

  static TimeZone Utc();
  // "Local" is the machine's zone, "" is UTC.
  static Result<TimeZone> Load(std::string_view name);

  CivilTime At(UnixMs moment) const;

  // Values out of range carry over (month 13, day 0). A time that daylight saving skips moves forward by the
  // gap; for a time that occurs twice, the earlier moment is returned.
  UnixMs Moment(const CivilTime& time) const;

  std::string Name() const;

 private:
  explicit TimeZone(const void* zone) : zone_(zone) {}
  const void* zone_;  // lives as long as the process, null for UTC
};

// "2026-01-31 14:05:09"
std::string FormatTime(UnixMs moment, const TimeZone& zone);

// "2026-01-31T14:05:09.25+03:30", in UTC with "Z" in place of the offset
std::string FormatRfc3339(UnixMs moment, const TimeZone& zone);
