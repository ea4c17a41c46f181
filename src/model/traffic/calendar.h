// The calendar by which paid time ends: to which day and month a moment belongs, and when midnight is. There
// is one for a client and for an inbound, the same on all panels: that of the main panel's time zone.
//
// store/traffic/calendars.h hands it out. Whoever needs a day for what somebody has paid asks there, and
// takes no time zone of his own.
#pragma once

#include "base/time/time_zone.h"

class Calendar {
 public:
  explicit Calendar(TimeZone zone) : zone_(zone) {}

  const TimeZone& Zone() const { return zone_; }

  // Returns the same time of day so many days later, or earlier if `days` is negative. It may be more or less
  // than 24 hours a day, as the clocks may change in between.
  UnixMs DaysAfter(UnixMs moment, std::int64_t days) const;

 private:
  TimeZone zone_;
};
