// Receives the bot's updates until it is destroyed.
//
//   Poller poller(api, [&](Update update) { pool.Post(...); });
//
// When Telegram can't be reached, that is logged once, and it is tried again after a pause that grows to half
// a minute. An update is handed over once; it comes again only if the process is killed right after.
#pragma once

#include "base/tasks.h"
#include "notify/telegram/chat/bot_api.h"

namespace notify::telegram {

class Poller {
 public:
  // The handler runs on the poller's thread and should return quickly. The API must outlive the poller.
  Poller(const BotApi& api, std::function<void(Update)> handler);

  // Breaks the poll off. Waits at most a second for Telegram, and only if updates have just come.
  ~Poller();

 private:
  class Silence;

  void run(const Context& life);
  void handle(Updates updates);
  void confirm() const;

  const BotApi& api_;
  const std::function<void(Update)> handler_;
  std::int64_t next_ = 0;
  std::chrono::steady_clock::time_point newest_;  // when the latest updates came
  Tasks tasks_;
};

}  // namespace notify::telegram
