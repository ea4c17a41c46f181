// What the panel does by itself again and again: one table, which each start of its server hands to a new
// scheduler.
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
  std::string Schedule;  // "" for never; the default where a setting tells it
  const char* Setting = nullptr;  // key of that setting
  Scheduler::Job Run = {};  // absent while the room that does it is missing

  enum First { AsScheduled, AtOnceToo, FiveSecondsLater, AfterAMinuteToo } FirstRun = AsScheduled;
};

std::vector<PeriodicJob> PeriodicJobs(Panel& panel, web::Hub& hub);

// The early runs are tasks, which end with their owner.
void ScheduleJobs(const std::vector<PeriodicJob>& jobs, const store::Settings& settings, Scheduler& scheduler,
                  Tasks& tasks);

}  // namespace app
