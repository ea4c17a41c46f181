// Runs periodic jobs, each on a thread of its own and never twice at the same time.
//
//   scheduler.Every(5s, "core traffic", [&](const Context& context) { traffic.Run(context); });
#pragma once

#include "base/cron.h"
#include "base/tasks.h"

class Scheduler {
 public:
  using Job = Tasks::Task;

  Scheduler(TimeZone zone, Clock clock);
  ~Scheduler();  // stops

  // Answers an id for Remove. A run is left out while the one before still goes.
  int Add(std::shared_ptr<const Schedule> schedule, std::string name, Job job);
  int Every(std::chrono::milliseconds interval, std::string name, Job job);
  void Remove(int id);

  // No run begins afterwards; running jobs see their context end and are waited for.
  void Stop();

 private:
  struct State;
  std::unique_ptr<State> state_;
};
