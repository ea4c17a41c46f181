// Reads the core's access log, which tells whose a connection is, and writes it where the operator wants it.
//
//   const auto logs = TRY(LogPipes::Open(config.LogConfig.Text));
//   ... start the core with logs->Section() and logs->Descriptors()
//   logs->Begin(hooks);
//
// The destructor waits until the core has exited.
#pragma once

#include <memory>

#include "core/program/log_copy.h"
#include "core/program/log_section.h"

namespace core {

class LogPipes {
 public:
  // `section` is the "log" of the core's configuration. Fails for one that the core refuses.
  static Result<std::unique_ptr<LogPipes>> Open(std::string_view section);

  // Returns the section for the core, in place of the operator's.
  const std::string& Section() const { return section_; }

  // Returns the descriptors that the core needs.
  std::vector<int> Descriptors() const;

  struct Hooks {
    // Gets each line of the access log. Must be quick: while it runs, the core may lose lines.
    std::function<void(std::string_view line)> Accessed;

    // Gets the lines of an access log that has no file. Runs on another thread.
    std::function<void(std::string_view line)> Console;

    // Returns a line of the access log as people are to read it. Runs on another thread.
    std::function<std::string(std::string_view line)> Shown = [](auto line) { return std::string(line); };
  };
  // Call it once, when the core has started.
  void Begin(const Hooks& hooks);

  // Returns what the operator wants to read of a line that the core has written to its standard output.
  std::string Masked(std::string_view line) const;

 private:
  struct Pipe {
    LogTarget Target;
    Descriptor Read;
    Descriptor Write;
    std::unique_ptr<LogCopy> Copy = {};
    std::jthread Reader = {};
  };

  LogPipes() = default;
  Result<std::string> add(const LogTarget& target);
  std::unique_ptr<LogCopy> copyTo(const LogTarget& target, const Hooks& hooks) const;

  std::string section_;
  std::optional<AddressMask> mask_;
  std::vector<Pipe> pipes_;  // the first is for the access log
};

}  // namespace core
