// What the core says, line by line: into the panel's log, and into a report when it crashes.
//
// One thread writes; any may ask for the last line.
#pragma once

#include <mutex>
#include <string>
#include <string_view>

#include "base/result.h"

namespace core {

class LogWriter {
 public:
  // Crash reports go to the folder, which keeps the newest ten.
  explicit LogWriter(std::string reports) : reports_(std::move(reports)) {}

  void Write(std::string_view line);
  void Flush();  // the core has ended

  // The last one that isn't an ordinary log line, such as the reason for not starting.
  std::string LastLine() const;

 private:
  void log(const std::string& line);
  Result<void> report() const;
  void remember(std::string_view line);

  const std::string reports_;
  std::string crash_;

  mutable std::mutex mutex_;
  std::string lastLine_;
};

}  // namespace core
