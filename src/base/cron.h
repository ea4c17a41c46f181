// When periodic work is due: five or six fields (seconds first when there are six), or a descriptor such as
// "@every 1h30m", "@hourly", "@daily", "@weekly".
#pragma once

#include <memory>

#include "base/result.h"
#include "base/time.h"
#include "base/time_zone.h"

class Schedule {
 public:
  virtual ~Schedule() = default;
  virtual UnixMs Next(UnixMs after, const TimeZone& zone) const = 0;  // 0 when it never comes
};

// Fails with "cron schedule <TEXT> is not valid: ...".
Result<std::shared_ptr<const Schedule>> ParseSchedule(std::string_view text);
