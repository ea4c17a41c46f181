// Runs periodic jobs, each on a thread of its own and never twice at the same time.
//
//   scheduler.Every(5s, "core traffic", [&](const Context& context) { traffic.Run(context); });
#pragma once

#include "base/threads/tasks.h"
#include "base/time/cron.h"

class Scheduler {
 public:
  using Job = Tasks::Task;

  Scheduler(TimeZone zone, Clock clock);
  ~Scheduler();  // calls Stop

  // Returns an id for Remove. A run that falls due while the previous one is still going is skipped.
  int Add(std::shared_ptr<const Schedule> schedule, std::string name, Job job);

  // Like Add, with a fixed period. The first run is one interval from now.
  int Every(std::chrono::milliseconds interval, std::string name, Job job);

  // Cancels the job's future runs. A run in progress is neither cancelled nor waited for.
  void Remove(int id);

  // Cancels the context of running jobs and waits for them. No run starts afterwards.
  void Stop();

 private:
  struct State;
  std::unique_ptr<State> state_;
};
