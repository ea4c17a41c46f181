// Resets the traffic of the inbounds and clients that have a reset policy, when their period begins. An
// inbound is reset together with its clients. What was disabled only for its quota is enabled again.
#pragma once

#include "base/time_zone.h"
#include "changes/clients/resets.h"
#include "changes/inbounds/inbounds.h"

namespace changes {

// Whether a monthly reset on `day` falls on the date. A day that the month lacks means its last, and a day
// below 1 its first.
bool MonthlyResetDue(std::int64_t day, const CivilTime& date);

class PeriodicResets {
 public:
  struct Sources {
    db::Database& Database;
    changes::Inbounds& Inbounds;
    changes::ClientResets& ClientResets;
  };
  PeriodicResets(Sources sources, Clock clock) : sources_(sources), clock_(std::move(clock)) {}

  // Resets everything whose policy is `period`: "hourly", "daily", "weekly" or "monthly". Call it for
  // "monthly" every day; it picks those that are due today in `zone`. Logs its failures. Thread-safe.
  void Run(const std::string& period, const TimeZone& zone);

 private:
  using IsDue = std::function<bool(std::int64_t resetDay)>;
  void resetInboundsOnSchedule(const std::string& period, const IsDue& isDue);
  bool resetInbound(const Inbound& inbound);
  void resetClientsOnTheirOwnCycle(const std::string& period, const IsDue& isDue);

  const Sources sources_;
  const Clock clock_;
};

}  // namespace changes
