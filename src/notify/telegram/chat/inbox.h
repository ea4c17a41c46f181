// How far the bot's updates are received and handled. Outlives the bot's restarts, so that the next bot
// repeats none and loses none. Thread-safe.
#pragma once

#include <utility>

#include "base/threads/guarded.h"
#include "notify/telegram/chat/update.h"

namespace notify::telegram {

class Inbox {
 public:
  // The offset behind the updates that were received; 0 if none were.
  std::int64_t Next() const { return next_.Get(); }
  void SetNext(std::int64_t offset) { next_.Set(offset); }

  // Keeps updates that were received, but not handled when the bot ended.
  void Leave(Update update) {
    const auto left = left_.Lock();
    left->push_back(std::move(update));
  }
  std::vector<Update> TakeLeft() {
    const auto left = left_.Lock();
    return std::exchange(*left, {});
  }

  // Why the poller received nothing at its last try, if somebody else receives the updates; else "".
  std::string Conflict() const { return conflict_.Get(); }
  void SetConflict(std::string reason) { conflict_.Set(std::move(reason)); }

  // Why nothing has been received for some seconds, or "".
  std::string Silence() const { return silence_.Get(); }
  void SetSilence(std::string reason) { silence_.Set(std::move(reason)); }

  // Call it while no bot runs.
  void Clear() {
    SetNext(0);
    TakeLeft();
    SetConflict("");
    SetSilence("");
  }

 private:
  Guarded<std::int64_t> next_;
  Guarded<std::vector<Update>> left_;
  Guarded<std::string> conflict_;
  Guarded<std::string> silence_;
};

}  // namespace notify::telegram
