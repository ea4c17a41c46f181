// What the AmneziaWG servers write to the panel's log about their clients' traffic.
#pragma once

#include "base/logging/logger.h"
#include "servers/relay/warnings.h"

namespace servers::amneziawg {

// It belongs to one thread.
class TrafficLog {
 public:
  // For what clients can cause: drops the warning if the last one on this topic is less than 30 s old.
  template <class... Args>
  void Warn(std::string_view topic, fmt::format_string<Args...> format, Args&&... args) {
    if (pauses_.IsDue(topic)) logger::Warning(format, std::forward<Args>(args)...);
  }

 private:
  WarningPauses pauses_;
};

}  // namespace servers::amneziawg
