/*
 * Counts the passes in use, and runs work once the gate is shut and the count is zero. New passes
 * wait in enter meanwhile, and the last leave wakes WhileShut.
 */
#include "host/upkeep/gate.h"

namespace host {

void Gate::enter() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return !isShut_; });
  ++passes_;
}

void Gate::leave() {
  const std::lock_guard lock(mutex_);
  if (--passes_ == 0 && isShut_) changed_.notify_all();
}

Result<void> Gate::WhileShut(const std::function<Result<void>()>& work) {
  const auto reopen = [](Gate* gate) { gate->open(); };
  // Opens the gate on every return, so also if patience runs out.
  const std::unique_ptr<Gate, decltype(reopen)> shut(this);  // also after an exception
  {
    const std::lock_guard lock(mutex_);
    isShut_ = true;
  }
  untilShut().Cancel();  // without the mutex, as this calls what waits for it
  {
    std::unique_lock lock(mutex_);
    if (!changed_.wait_for(lock, patience_, [this] { return passes_ == 0; }))
      return Fail("the panel is busy with a long request or job, and nothing was changed; try again");
  }
  return work();
}

void Gate::open() {
  const std::lock_guard lock(mutex_);
  isShut_ = false;
  // A cancelled context would tell later passes to break off at once, so they get a new one.
  untilShut_ = Context();
  changed_.notify_all();
}

Context Gate::untilShut() {
  const std::lock_guard lock(mutex_);
  return untilShut_;
}

}  // namespace host
