// The latest report in each chat, which the next one replaces. Outlives the bot's restarts. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <mutex>

namespace notify::telegram {

class ReportMemory {
 public:
  std::atomic<bool> IsUnderWay = false;

  // What is still to be done. Only for whoever has set IsUnderWay.
  std::deque<std::int64_t> Waiting;  // chats of admins who lack the report, and of clients to be warned
  bool OwesBackup = false;

  // Returns the id of the old one's last message, or 0.
  std::int64_t Exchange(std::int64_t chat, std::int64_t message);
  void Clear();

 private:
  std::mutex mutex_;
  std::map<std::int64_t, std::int64_t> messages_;
};

}  // namespace notify::telegram
