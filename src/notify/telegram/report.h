// What the bot says by itself on the operator's schedule: a report to the admins, a warning to each client
// who is running out, and a backup.
#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "base/context.h"

namespace notify::telegram {

struct Tools;

// The latest report in each chat, which the next one replaces. Outlives the bot's restarts. Thread-safe.
class ReportMemory {
 public:
  std::atomic<bool> IsUnderWay = false;

  // Returns the id of the old one's last message, or 0.
  std::int64_t Exchange(std::int64_t chat, std::int64_t message);
  void Clear();

 private:
  std::mutex mutex_;
  std::map<std::int64_t, std::int64_t> messages_;
};

// Does nothing while the core is stopped, or while an earlier report is still being sent.
void SendScheduledReport(const Tools& tools);

}  // namespace notify::telegram
