// Restarts the panel's servers after a delay, so that the request that asked for it still gets its response.
#pragma once

#include "base/threads/tasks.h"

namespace host {

class PanelRestart {
 public:
  // `restart`, if given, is called on a thread of its own and must not wait for the restart.
  explicit PanelRestart(std::function<void()> restart) : restart_(std::move(restart)) {}

  // Returns at once. A restart that is still pending is cancelled by the destructor.
  void RestartPanel(std::chrono::milliseconds delay) {
    tasks_.Start("panel restart", [this, delay](const Context& context) {
      if (context.Sleep(delay) && restart_) restart_();
    });
  }

 private:
  const std::function<void()> restart_;
  Tasks tasks_;
};

}  // namespace host
