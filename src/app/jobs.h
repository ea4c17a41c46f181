// The table of periodic jobs. Each start of the panel's server adds them to a new scheduler.
#pragma once

#include "base/scheduler.h"
#include "store/panel/settings.h"

namespace web {
class Hub;
}

namespace app {

class Panel;

struct PeriodicJob {
  const char* Name;
  std::string Schedule;  // "" disables the job; with a Setting, this is the fallback
  const char* Setting = nullptr;  // key of the setting that holds the schedule, if any
  Scheduler::Job Run = {};  // a job without a function is skipped

  // AtOnceToo and AfterAMinuteToo add one run outside the schedule. FiveSecondsLater delays the start of the
  // schedule.
  enum First { AsScheduled, AtOnceToo, FiveSecondsLater, AfterAMinuteToo } FirstRun = AsScheduled;
};

std::vector<PeriodicJob> PeriodicJobs(Panel& panel, web::Hub& hub);

// Adds the jobs to `scheduler`. The extra runs and delayed starts of FirstRun run in `tasks`, which must be
// stopped before the scheduler.
void ScheduleJobs(const std::vector<PeriodicJob>& jobs, const store::Settings& settings, Scheduler& scheduler,
                  Tasks& tasks);

}  // namespace app
