/*
 * Runs each task on its own thread and keeps the handle in `running` until the task returns. As a
 * thread can't join itself, it then moves its handle to `ended`, and the next Start or Stop joins
 * it.
 */
#include "base/threads/tasks.h"

#include <condition_variable>
#include <list>
#include <system_error>
#include <thread>

#include "base/logging/logger.h"
#include "base/mutex.h"
#include "base/threads/errand.h"
#include "base/threads/panic.h"

void RunGuarded(const std::string& name, const std::function<void()>& function) {
  if (const auto panic = CatchPanic(function))
    logger::Error("panic in {}: {} | {}", name, panic->Text, panic->Stack);
}

struct Tasks::State {
  Context life;
  Mutex mutex;
  std::condition_variable idle;
  bool stopped GUARDED_BY(mutex) = false;
  std::list<std::thread> running GUARDED_BY(mutex);
  std::list<std::thread> ended GUARDED_BY(mutex);  // to be joined

  void run(const std::string& name, const Task& task, std::list<std::thread>::iterator self) {
    RunGuarded(name, [&] { task(life); });
    const LockGuard lock(mutex);
    // Splicing moves the list node itself, so `self` stays valid and nothing is allocated.
    ended.splice(ended.end(), running, self);
    if (running.empty()) idle.notify_all();
  }
};

namespace {

void join(std::list<std::thread> threads) {
  for (std::thread& thread : threads) thread.join();
}

}  // namespace

Tasks::Tasks(const Context& parent) : state_(std::make_unique<State>()) {
  state_->life = parent.WithCancel();
}

Tasks::~Tasks() { Stop(); }

bool Tasks::Start(std::string name, Task task) {
  // Held until the new handle is stored in `*self`; otherwise a short task could move its entry to
  // `ended` while it is still empty.
  UniqueLock lock(state_->mutex);
  if (state_->stopped) return false;
  const auto self = state_->running.emplace(state_->running.end());
  bool runs = true;
  try {
    *self = std::thread([state = state_.get(), name, task = std::move(task), self, basis = Errand::Basis()] {
      const Errand errand(basis);
      state->run(name, task, self);
    });
  } catch (const std::system_error& error) {
    runs = false;
    state_->running.erase(self);
    logger::Error("{}: can't start a thread: {}", name, error.what());
  }
  auto ended = std::exchange(state_->ended, {});
  lock.unlock();
  join(std::move(ended));
  return runs;
}

void Tasks::Stop() {
  // Cancelled before the wait, so that tasks that watch their context can return. A task must not
  // call Stop, as it would wait for itself.
  state_->life.Cancel();
  UniqueLock lock(state_->mutex);
  state_->stopped = true;
  state_->idle.wait(lock, [&]() REQUIRES(state_->mutex) { return state_->running.empty(); });
  // These threads have left the mutex for good, so joining them under the lock can't deadlock.
  join(std::exchange(state_->ended, {}));
}

const Context& Tasks::Life() const { return state_->life; }
