// Background tasks.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/threads/context.h"

// Runs the function. An exception is caught and logged with `name` and its stack trace.
void RunGuarded(const std::string& name, const std::function<void()>& function);

// Tasks that end together with their owner:
//
//   tasks.Start("remote-routing-warm", [this](const Context& context) { refresh(context); });
class Tasks {
 public:
  using Task = std::function<void(const Context&)>;

  explicit Tasks(const Context& parent = {});
  ~Tasks();  // calls Stop

  // Runs the task on a new thread, under RunGuarded. Returns false after Stop, and if there is no thread to
  // be had, which is logged.
  bool Start(std::string name, Task task);

  // Cancels the tasks' context and waits for them.
  void Stop();

  // The context that the tasks receive. It ends with Stop or with the parent.
  const Context& Life() const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};
