// How far the bot's updates are received and handled. Outlives the bot's restarts, so that the next bot
// repeats none and loses none. Thread-safe.
#pragma once

#include "base/mutex.h"
#include "notify/telegram/chat/update.h"

namespace notify::telegram {

class Inbox {
 public:
  // The offset behind the updates that were received; 0 if none were.
  std::int64_t Next() const;
  void SetNext(std::int64_t offset);

  // Keeps updates that were received, but not handled when the bot ended.
  void Leave(Update update);
  std::vector<Update> TakeLeft();

  // Why the poller received nothing at its last try, if somebody else receives the updates; else "".
  std::string Conflict() const;
  void SetConflict(std::string reason);

  // Why nothing has been received for some seconds, or "".
  std::string Silence() const;
  void SetSilence(std::string reason);

  void Clear();

 private:
  mutable Mutex mutex_;
  std::int64_t next_ GUARDED_BY(mutex_) = 0;
  std::vector<Update> left_ GUARDED_BY(mutex_);
  std::string conflict_ GUARDED_BY(mutex_);
  std::string silence_ GUARDED_BY(mutex_);
};

}  // namespace notify::telegram
