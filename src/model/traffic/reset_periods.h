// When traffic can be reset again and again: what clients and inbounds may choose, and the days on which
// their resets are due. Whatever checks, describes or makes such resets follows the table.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/time/time_zone.h"

struct ResetPeriod {
  std::string_view Name;  // as in "trafficReset"

  // A period begins with an hour, or with some of the dates.
  UnixMs Length;  // of the hour or date
  UnixMs (*At)(UnixMs moment, const TimeZone& zone);  // the hour or date to which the moment belongs
  UnixMs (*BeginOf)(UnixMs hourOrDate, const TimeZone& zone);  // the moment
  bool (*BeginsOn)(const CivilTime& date, std::int64_t resetDay);

  // Whether one has begun after the hour or date `last`, and until `current`.
  bool HasBegun(UnixMs last, UnixMs current, std::int64_t resetDay) const;
};

std::span<const ResetPeriod> ResetPeriods();

// Returns the values of "trafficReset": "never", and the names of the periods.
const std::vector<std::string>& ResetChoices();
