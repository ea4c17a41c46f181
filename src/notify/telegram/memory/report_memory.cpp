#include "notify/telegram/memory/report_memory.h"

#include <utility>

#include "base/threads/tasks.h"

namespace notify::telegram {

void ReportMemory::Send(const std::function<void(ReportNotes& notes)>& send) {
  if (isSending_.exchange(true)) return;
  RunGuarded("Telegram report", [&] { send(Notes); });
  isSending_ = false;
}

std::int64_t ReportMemory::Exchange(std::int64_t chat, std::int64_t message) {
  const auto messages = messages_.Lock();
  return std::exchange((*messages)[chat], message);
}

}  // namespace notify::telegram
