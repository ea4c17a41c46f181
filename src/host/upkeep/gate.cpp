#include "host/upkeep/gate.h"

namespace host {

Gate::Pass::Pass(Gate& gate) : gate_(gate) {
  std::unique_lock lock(gate_.mutex_);
  gate_.changed_.wait(lock, [this] { return !gate_.isShut_; });
  ++gate_.passes_;
}

Gate::Pass::~Pass() {
  const std::lock_guard lock(gate_.mutex_);
  if (--gate_.passes_ == 0 && gate_.isShut_) gate_.changed_.notify_all();
}

Result<void> Gate::WhileShut(const std::function<Result<void>()>& work) {
  const auto reopen = [](Gate* gate) { gate->open(); };
  const std::unique_ptr<Gate, decltype(reopen)> shut(this);  // also after an exception
  {
    std::unique_lock lock(mutex_);
    isShut_ = true;
    if (!changed_.wait_for(lock, patience_, [this] { return passes_ == 0; }))
      return Fail("the panel is busy with a long request or job, and nothing was changed; try again");
  }
  return work();
}

void Gate::open() {
  const std::lock_guard lock(mutex_);
  isShut_ = false;
  changed_.notify_all();
}

}  // namespace host
