// The table of periodic jobs. Each start of the panel's server adds them to a new scheduler.
#pragma once

#include "base/threads/scheduler.h"
#include "store/panel/settings.h"

namespace api {
class Hub;
}
namespace wiring {
struct Notify;
}

namespace app {

class Panel;

struct PeriodicJob {
  std::string Name;
  std::string Schedule;  // "" disables the job; with a Setting, this is the fallback

  // The setting that holds the schedule, if any. A change takes effect within seconds.
  std::string AllSetting::*Setting = nullptr;

  Scheduler::Job Run;

  // It speaks to others in the panel's name, or decides for clients what another panel may decide otherwise.
  // So it is skipped while the panel doesn't lead (store/panel/lead.h).
  bool OnlyLeads = false;

  // AtOnceToo and AfterAMinuteToo add one run outside the schedule. FiveSecondsLater delays the start of the
  // schedule.
  enum First { AsScheduled, AtOnceToo, FiveSecondsLater, AfterAMinuteToo } FirstRun = AsScheduled;
};

std::vector<PeriodicJob> PeriodicJobs(Panel& panel, api::Hub& hub, wiring::Notify& notify);

// Adds the jobs to `scheduler`. What they need beyond a schedule, such as a first run, is done by `tasks`,
// which must be stopped before the scheduler.
void ScheduleJobs(const std::vector<PeriodicJob>& jobs, const store::Settings& settings, Scheduler& scheduler,
                  Tasks& tasks);

}  // namespace app
