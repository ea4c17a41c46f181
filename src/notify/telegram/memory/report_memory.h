// What the bot remembers of its scheduled report. Outlives the bot's restarts. Thread-safe.
#pragma once

#include <atomic>
#include <functional>
#include <map>

#include "base/threads/guarded.h"
#include "notify/report_notes.h"

namespace notify::telegram {

class ReportMemory {
 public:
  // Calls `send` with the notes on the latest report. Does nothing while another call is under way.
  void Send(const std::function<void(ReportNotes& notes)>& send);

  // Notes the last message of the report in this chat. Returns that of the report before it, or 0.
  std::int64_t Exchange(std::int64_t chat, std::int64_t message);

  // Forgets these messages.
  void Clear() { messages_.Set({}); }

  ReportNotes Notes;

 private:
  std::atomic<bool> isSending_ = false;
  Guarded<std::map<std::int64_t, std::int64_t>> messages_;
};

}  // namespace notify::telegram
