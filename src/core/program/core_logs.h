// Takes what the core logs, record by record: the access log, which tells whose a connection is, and the
// error log. Writes both where the operator wants them, each record as one line.
//
//   const auto logs = TRY(CoreLogs::Open(config.LogConfig.Text));
//   ... start the core with logs->Section(), and give each record of its standard output to logs->Take
//   logs->Begin(hooks);
//
// Clients choose some of the text in a record, with line breaks and whole lines that look like the core's. So
// only a record that has arrived by itself may be read.
#pragma once

#include <latch>
#include <memory>

#include "core/program/log_copy.h"
#include "core/program/log_section.h"

namespace core {

class CoreLogs {
 public:
  // `section` is the "log" of the core's configuration. Fails for one that the core refuses.
  static Result<std::unique_ptr<CoreLogs>> Open(std::string_view section);

  // Returns the section for the core, in place of the operator's.
  const std::string& Section() const { return section_; }

  struct Hooks {
    // Gets each record of the access log. Must be quick: while it runs, the core may lose records.
    std::function<void(std::string_view record)> Accessed;

    // Gets the access log as lines if it has no file. Runs on another thread.
    std::function<void(std::string_view line)> Console;

    // Gets what else the core writes: its error log if that has no file, and messages about its start.
    std::function<void(std::string_view line)> Output;

    // Returns a line of the access log as people are to read it. Runs on another thread.
    std::function<std::string(std::string_view line)> Shown = [](auto line) { return std::string(line); };
  };
  // Call it once, when the core has started.
  void Begin(Hooks hooks);

  // Takes what the core has written to its standard output by one call. Waits for Begin.
  void Take(std::string_view record);

 private:
  CoreLogs() = default;
  std::string masked(std::string_view line) const;
  std::unique_ptr<LogCopy> copyToFile(const std::string& path,
                                      const std::function<std::string(std::string_view line)>& shown) const;

  std::string section_;
  std::optional<AddressMask> mask_;
  LogTarget access_;
  LogTarget error_;
  Hooks hooks_;
  std::latch begun_{1};
  std::unique_ptr<LogCopy> accessCopy_;  // null where nobody wants the log
  std::unique_ptr<LogCopy> errorCopy_;  // null unless the log has a file
};

}  // namespace core
