// Keeps warnings that clients can cause from filling the log.
#pragma once

#include <map>

#include "net/io/loop.h"

namespace servers {

// It belongs to one thread.
class WarningPauses {
 public:
  // Returns false if it has returned true for this topic less than 30 s ago.
  bool IsDue(std::string_view topic) {
    const net::Moment now = net::Now();
    const auto written = written_.find(topic);
    if (written != written_.end() && now < written->second + std::chrono::seconds(30)) return false;
    written_.insert_or_assign(std::string(topic), now);
    return true;
  }

 private:
  std::map<std::string, net::Moment, std::less<>> written_;  // when, by topic
};

}  // namespace servers
