// Resets the traffic of the inbounds and clients that have a reset policy, when their period begins. An
// inbound is reset together with its clients. Whoever was ended for his quota goes on.
//
// A reset that was missed, as the panel was down or its database away, is made as soon as possible, and only
// once however many periods have passed.
#pragma once

#include <map>
#include <set>

#include "base/threads/guarded.h"
#include "changes/clients/resets.h"
#include "changes/inbounds/inbounds.h"
#include "model/traffic/reset_periods.h"
#include "store/traffic/calendars.h"

namespace changes {

class PeriodicResets {
 public:
  struct Sources {
    db::Database& Database;
    store::Settings& Settings;
    changes::Inbounds& Inbounds;
    changes::ClientResets& ClientResets;
    std::function<void()> EnforceLimits;  // see Hooks
  };
  PeriodicResets(Sources sources, PresentClock clock)
      : sources_(std::move(sources)), clock_(std::move(clock)) {}

  // Makes the resets that have become due since the last call, each by the calendar of its inbound or client.
  // Logs its failures, and tries them again when it is called next. Thread-safe.
  void Run();

  // Call it when the database has been replaced.
  void Forget() { unfinished_.Set({}); }

 private:
  // Those who have a reset policy and go by one calendar.
  struct Group {
    std::string Policy;
    store::Leader Leader;
    const store::Calendars& Calendars;
  };

  struct Due {
    std::function<bool(std::int64_t resetDay)> Is;
    UnixMs At = 0;  // when the present hour or date began, even if it was due earlier
  };

  // What is done already of a period's resets while others have failed.
  struct Progress {
    std::set<std::int64_t> Inbounds;
    bool HasClients = false;
    int Tries = 0;
  };

  Result<void> catchUp(const ResetPeriod& period, const Group& group);
  Result<bool> resetInbounds(const Group& group, const Due& due, Progress& progress);
  bool resetInbound(const Inbound& inbound, UnixMs dueAt);
  Result<bool> resetClients(const Group& group, const Due& due, Progress& progress);

  const Sources sources_;
  const PresentClock clock_;
  Guarded<std::map<std::string, Progress>> unfinished_;  // by the setting that holds the mark
};

}  // namespace changes
