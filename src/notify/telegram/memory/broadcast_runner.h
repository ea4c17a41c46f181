// Copies a message of an admin into the chats of many clients.
//
// One broadcast runs at a time. It outlives the bot that started it, and goes on when that is replaced or the
// server restarts. Thread-safe.
#pragma once

#include "base/mutex.h"
#include "base/threads/tasks.h"
#include "notify/telegram/chat/bot_api.h"
#include "notify/telegram/chat/texts.h"

namespace notify::telegram {

struct Broadcast {
  std::shared_ptr<const BotApi> Api;
  telegram::Texts Texts;
  ::Clock Clock;
  std::int64_t Chat = 0;  // of the admin
  std::int64_t Card = 0;  // the message there that shows the progress
  std::vector<std::int64_t> Messages;  // ascending; deleted in the end
  std::vector<std::int64_t> Recipients;
};

class BroadcastRunner {
 public:
  // Returns false if another broadcast is under way, or if no thread can be started.
  bool Start(Broadcast broadcast);

  bool IsRunning() const;

  // Ends the broadcast that was started in this chat, and deletes what it has delivered. Returns false if
  // there is none, or if it has delivered everything. Returns at once.
  bool Cancel(std::int64_t chat);

  // Like Cancel, whatever the chat.
  void CancelAny();

  // Like CancelAny, and waits until the copies are deleted. Those that are left after `patience` stay, and
  // the progress card tells how many. Starts none afterwards.
  void End(std::chrono::milliseconds patience);

 private:
  bool settle();

  mutable Mutex mutex_;
  std::condition_variable idle_;
  std::int64_t chat_ GUARDED_BY(mutex_) = 0;  // 0 while none runs
  bool isSettled_ GUARDED_BY(mutex_) = false;  // too late to cancel it
  Context delivery_ GUARDED_BY(mutex_);
  Tasks tasks_;
};

// A button for cancelling, while a broadcast is composed or runs.
ButtonRows CancelBroadcastButton(const Texts& texts);

}  // namespace notify::telegram
