// Other programs, started without a shell. Every child dies with the panel, also when the panel is killed.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/context.h"

struct Command {
  std::string Program;  // a path, or a name that is looked up in PATH
  std::vector<std::string> Arguments;
  std::map<std::string, std::string> Environment;  // beside the panel's own
  std::string Folder;  // "" for the panel's
  std::string Input;
};

struct Finished {
  int Status = 0;  // the exit status, or minus the signal that ended it
  std::string Output;
  std::string Errors;

  std::string Describe() const;  // "exit status 1", "signal: killed"
};

// Runs it to its end. Fails when it can't be started, when the context ends (the child is killed then), or
// when it writes more than the limit.
Result<Finished> RunCommand(const Context& context, const Command& command, std::size_t limit = 64 << 20);

// A child that runs beside the panel. Any thread may use it.
class ChildProcess {
 public:
  // Output and errors come line by line, on one thread; `Ended` comes last, once, with the status alone. The
  // listener must not destroy the child.
  struct Listener {
    std::function<void(std::string_view line)> Line;
    std::function<void(const Finished& finished)> Ended;
  };
  static Result<std::unique_ptr<ChildProcess>> Start(const Command& command, Listener listener);

  virtual ~ChildProcess() = default;  // kills it and waits
  virtual int Id() const = 0;
  virtual bool Running() const = 0;
  virtual void Signal(int signal) = 0;
  virtual bool WaitFor(std::chrono::milliseconds time) = 0;  // false when it still runs
};
