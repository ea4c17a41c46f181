// Work beside the caller's thread.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/context.h"

// Runs the function; an exception ends here, as an error in the log with the task's name and the stack.
void RunGuarded(const std::string& name, const std::function<void()>& function);

// Tasks that end together with their owner:
//
//   tasks.Start("remote-routing-warm", [this](const Context& context) { refresh(context); });
class Tasks {
 public:
  using Task = std::function<void(const Context&)>;

  explicit Tasks(const Context& parent = {});
  ~Tasks();  // stops

  // On a thread of its own, guarded. Does nothing after Stop.
  void Start(std::string name, Task task);

  // Ends the tasks' context and waits for them.
  void Stop();

  const Context& Life() const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};
