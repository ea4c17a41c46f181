// What the bot remembers of its scheduled report. Outlives the bot's restarts. Thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <mutex>

namespace notify::telegram {

class ReportMemory {
 public:
  // What is still to be done for the latest report.
  struct Rest {
    std::deque<std::int64_t> Chats;  // of admins who lack the report, and of clients to be warned
    bool OwesBackup = false;
  };

  // Calls `send` with the rest, from which it removes what it has done. Does nothing while another call is
  // under way.
  void Send(const std::function<void(Rest& rest)>& send);

  // Notes the last message of the report in this chat. Returns that of the report before it, or 0.
  std::int64_t Exchange(std::int64_t chat, std::int64_t message);

  // Forgets these messages.
  void Clear();

 private:
  std::atomic<bool> isSending_ = false;
  Rest rest_;  // belongs to whoever has set isSending_
  std::mutex mutex_;
  std::map<std::int64_t, std::int64_t> messages_;
};

}  // namespace notify::telegram
