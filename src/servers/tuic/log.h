// What one TUIC server writes to the panel's log: lines at or above the inbound's own level. It belongs to
// the thread of the server's loop.
#pragma once

#include "base/logging/logger.h"
#include "servers/relay/warnings.h"

namespace servers::tuic {

class Log {
 public:
  explicit Log(std::int64_t inboundId) : inboundId_(inboundId) {}

  // `level` is "debug", "info", "warn" or "error"; anything else counts as "info".
  void Configure(std::string tag, std::string_view level);

  // All clients wait while a line is written, so what one of them can cause is no more than Debug.
  template <class... Args>
  void Write(logger::Level level, fmt::format_string<Args...> format, Args&&... args) {
    if (level >= least_) write(level, fmt::format(format, std::forward<Args>(args)...));
  }

  // For trouble that clients can cause: drops the warning if the last one on this topic is less than 30 s
  // old.
  template <class... Args>
  void Warn(std::string_view topic, fmt::format_string<Args...> format, Args&&... args) {
    if (logger::Level::Warning >= least_ && pauses_.IsDue(topic))
      write(logger::Level::Warning, fmt::format(format, std::forward<Args>(args)...));
  }

 private:
  void write(logger::Level level, const std::string& message) const;

  const std::int64_t inboundId_;
  std::string tag_;
  logger::Level least_ = logger::Level::Info;
  WarningPauses pauses_;
};

}  // namespace servers::tuic
