// When periodic work is due: five or six fields (seconds first when there are six), or a descriptor such as
// "@every 1h30m", "@hourly", "@daily", "@weekly", "@monthly".
//
// A field is "*" or a list of values, ranges and steps: "0,30", "mon-fri", "*/5", "10-50/20". If both the day
// of the month and the weekday are restricted, either may match. When daylight saving time skips an hour, its
// runs happen an hour later; when it repeats an hour, its runs happen only once.
#pragma once

#include <memory>

#include "base/result.h"
#include "base/time/time.h"
#include "base/time/time_zone.h"

class Schedule {
 public:
  virtual ~Schedule() = default;

  // Returns the first due time later than `after`, or 0 if there is none.
  virtual UnixMs Next(UnixMs after, const TimeZone& zone) const = 0;

  // The period of an "@every" schedule, which is independent of the wall clock. 0 for all other schedules.
  virtual std::chrono::milliseconds Interval() const { return {}; }
};

// Fails with "cron schedule <TEXT> is not valid: ...".
Result<std::shared_ptr<const Schedule>> ParseSchedule(std::string_view text);
