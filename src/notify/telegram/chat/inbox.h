// How far the bot's updates are received and handled. Outlives the bot's restarts, so that the next bot
// repeats none and loses none. Thread-safe.
#pragma once

#include <utility>

#include "base/threads/guarded.h"
#include "notify/telegram/chat/update.h"

namespace notify::telegram {

class Inbox {
 public:
  // Keeps updates that were received, but not handled when the bot ended.
  void Leave(Update update) {
    const auto left = left_.Lock();
    left->push_back(std::move(update));
  }
  std::vector<Update> TakeLeft() {
    const auto left = left_.Lock();
    return std::exchange(*left, {});
  }

  // Call it while no bot runs.
  void Clear() {
    Next.Set(0);
    TakeLeft();
    Conflict.Set("");
    Silence.Set("");
  }

  Guarded<std::int64_t> Next;  // the offset behind the updates that were received; 0 if none were
  // Why the poller received nothing at its last try, if somebody else receives the updates; else "".
  Guarded<std::string> Conflict;
  Guarded<std::string> Silence;  // why nothing has been received for some seconds, or ""

 private:
  Guarded<std::vector<Update>> left_;
};

}  // namespace notify::telegram
