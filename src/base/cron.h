// When periodic work is due: five or six fields (seconds first when there are six), or a descriptor such as
// "@every 1h30m", "@hourly", "@daily", "@weekly", "@monthly".
//
// A field is "*" or a list of values, ranges and steps: "0,30", "mon-fri", "*/5", "10-50/20". Where both days
// are restricted, one that fits is enough. What is due at an hour that the clocks skip comes an hour later,
// and what is due at an hour that comes twice comes once.
#pragma once

#include <memory>

#include "base/result.h"
#include "base/time.h"
#include "base/time_zone.h"

class Schedule {
 public:
  virtual ~Schedule() = default;
  virtual UnixMs Next(UnixMs after, const TimeZone& zone) const = 0;  // 0 when it never comes

  // Of "@every", whose runs do not hang on the clock on the wall. 0 for all others.
  virtual std::chrono::milliseconds Interval() const { return {}; }
};

std::shared_ptr<const Schedule> EverySchedule(std::chrono::milliseconds interval);

// Fails with "cron schedule <TEXT> is not valid: ...".
Result<std::shared_ptr<const Schedule>> ParseSchedule(std::string_view text);
