// Runs other programs, without a shell. A child dies with the panel, even if the panel is killed, unless the
// program's file has capabilities (setcap): the system then lets it live on.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/threads/context.h"

struct Command {
  std::string Program;  // a path, or a name that is looked up in PATH
  std::vector<std::string> Arguments;
  std::map<std::string, std::string> Environment;  // added to the panel's own, which it overrides
  std::string Folder;  // the working directory; "" for the panel's
  std::string Input;  // standard input
  std::vector<int> Descriptors;  // of the panel, which the program gets under the same numbers
};

struct Finished {
  int Status = 0;  // the exit status, or the negated number of the signal that killed it
  std::string Output;  // standard output
  std::string Errors;  // standard error

  // The status in words: "exit status 1", "signal: killed".
  std::string Describe() const;
};

// The program is missing, may not be run, or is made for another machine.
inline constexpr ErrorKind CannotExecute;

// Runs the command and waits for it. Fails if it can't be started. Kills it and fails if the context ends or
// if it writes more than `limit` bytes. An exit status other than 0 is not a failure.
Result<Finished> RunCommand(const Context& context, const Command& command, std::size_t limit = 64 << 20);

// A child process that runs in the background. Thread-safe.
class ChildProcess {
 public:
  // The callbacks run one at a time on a thread of the ChildProcess, and must not destroy it.
  struct Listener {
    // Receives each line of standard output and standard error, without its line break.
    std::function<void(std::string_view line)> Line;

    // If set, receives what the child writes to standard output, in place of Line: each write by itself, up
    // to 64 KiB of it. So line breaks from strangers can't make lines of their own.
    std::function<void(std::string_view record)> Record = {};

    // Called once, after the last line. Only `Status` is filled in.
    std::function<void(const Finished& finished)> Ended;
  };
  static Result<std::unique_ptr<ChildProcess>> Start(const Command& command, Listener listener);

  // Kills the child and waits for it.
  virtual ~ChildProcess() = default;

  // The process id.
  virtual int Id() const = 0;

  virtual bool Running() const = 0;
  virtual void Signal(int signal) = 0;

  // Waits for the child to exit. Returns false on timeout.
  virtual bool WaitFor(std::chrono::milliseconds time) = 0;
};

// Returns the path of a program that can be run: a name with a slash as it is, another one as it is found in
// the folders of `path`, which are separated by colons.
Result<std::string> FindProgram(const std::string& name, const std::string& path);

// Whether the panel's own PATH has the program.
bool HasProgram(const std::string& name);
