// Forwards the core's output to the panel's log, line by line, and saves it as a report when the core
// crashes.
//
// Write, WriteRecord and Flush must be called from one thread. The others are thread-safe.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"
#include "base/text/text.h"
#include "base/threads/guarded.h"

namespace core {

class LogWriter {
 public:
  // Crash reports are written to the folder `reports`, where the newest ten are kept. "" is for a core on
  // trial: there are no reports, and its output is logged at the level Debug.
  explicit LogWriter(std::string reports) : reports_(std::move(reports)) {}

  // Takes a line in which a crash may begin.
  void Write(std::string_view line);

  // Takes a line with text from strangers, which never begins a crash.
  void WriteRecord(std::string_view line) { log(Trim(line)); }

  // Forwards a line of the access log, which is no reason for an exit.
  static void WriteAccess(std::string_view line);

  // Writes the crash report, if there was a crash. Call it when the core has exited.
  void Flush();

  // Returns the first line of a crash, or else the last line of output, such as the reason for not starting.
  // Returns "" if that was an ordinary, timestamped log line.
  std::string LastLine() const { return lastLine_.Get(); }

 private:
  void log(const std::string& line);
  Result<void> report() const;

  const std::string reports_;
  std::string crash_;
  Guarded<std::string> lastLine_;
};

}  // namespace core
