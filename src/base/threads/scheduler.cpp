#include "base/threads/scheduler.h"

#include <map>

#include "base/mutex.h"

using std::chrono::milliseconds;

struct Scheduler::State {
  TimeZone zone;
  Clock clock;
  Mutex mutex;
  int lastId GUARDED_BY(mutex) = 0;
  std::map<int, Context> waits GUARDED_BY(mutex);  // ended by Remove
  Tasks tasks = Tasks();

  int Add(std::string name, std::function<void(const Context& wait, const std::function<void()>& run)> follow,
          Job job) {
    const LockGuard lock(mutex);
    const Context wait = waits.emplace(++lastId, tasks.Life().WithCancel()).first->second;
    tasks.Start(name, [=, follow = std::move(follow), job = std::move(job)](const Context& life) {
      follow(wait, [&] { RunGuarded(name, [&] { job(life); }); });
    });
    return lastId;
  }
};

namespace {

using Run = std::function<void()>;

// Keeps a fixed rate however long a run takes, and is not affected by changes of the wall clock.
void followInterval(milliseconds interval, const Context& wait, const Run& run) {
  using Steady = std::chrono::steady_clock;
  for (auto due = Steady::now() + interval;;) {
    if (!wait.Sleep(std::chrono::ceil<milliseconds>(due - Steady::now()))) return;
    run();
    do due += interval;
    while (due <= Steady::now());
  }
}

void followClock(const Schedule& schedule, const TimeZone& zone, const Clock& clock, const Context& wait,
                 const Run& run) {
  constexpr UnixMs look = 60'000;  // the longest sleep, as the clock may be set meanwhile

  // A clock that is set back by more was wrong, and so is the time of the next run. By less, it is adjusted
  // every now and then, and no job may run twice.
  constexpr UnixMs adjustment = 10 * 60'000;
  UnixMs seen = clock();
  for (UnixMs due = schedule.Next(seen, zone); due;) {
    const UnixMs now = clock();
    if (now < seen - adjustment) due = schedule.Next(now, zone);
    seen = now;
    if (now < due) {
      if (!wait.Sleep(milliseconds(std::min(due - now, look)))) return;
      continue;
    }
    if (wait.Ended()) return;
    run();
    due = schedule.Next(std::max(clock(), due), zone);
  }
}

}  // namespace

Scheduler::Scheduler(TimeZone zone, Clock clock) : state_(new State{zone, std::move(clock)}) {}

Scheduler::~Scheduler() { Stop(); }

int Scheduler::Add(std::shared_ptr<const Schedule> schedule, std::string name, Job job) {
  if (schedule->Interval().count()) return Every(schedule->Interval(), std::move(name), std::move(job));
  return state_->Add(
      std::move(name),
      [=, state = state_.get()](const Context& wait, const Run& run) {
        followClock(*schedule, state->zone, state->clock, wait, run);
      },
      std::move(job));
}

int Scheduler::Every(milliseconds interval, std::string name, Job job) {
  return state_->Add(
      std::move(name),
      [interval = std::max(interval, milliseconds(1))](const Context& wait, const Run& run) {
        followInterval(interval, wait, run);
      },
      std::move(job));
}

void Scheduler::Remove(int id) {
  const LockGuard lock(state_->mutex);
  const auto found = state_->waits.find(id);
  if (found == state_->waits.end()) return;
  found->second.Cancel();
  state_->waits.erase(found);
}

void Scheduler::Stop() { state_->tasks.Stop(); }
