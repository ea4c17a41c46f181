// Restarts the panel's servers a moment later, so that who asked for it still gets an answer.
#pragma once

#include "base/tasks.h"

namespace host {

class PanelRestart {
 public:
  // `restart` is called on a thread of its own and must not wait for the restart.
  explicit PanelRestart(std::function<void()> restart) : restart_(std::move(restart)) {}

  void RestartPanel(std::chrono::milliseconds delay);

 private:
  const std::function<void()> restart_;
  Tasks tasks_;
};

}  // namespace host
