// Receives the bot's updates until it is destroyed.
//
//   Poller poller(api, inbox, [&](Update update) { pool.Post(...); });
//
// When Telegram can't be reached, that is logged once, and it is tried again after a pause that grows to half
// a minute. If somebody else receives the updates, the inbox tells that, too. An update is handed over once.
// It comes again only if the process ends before Telegram has heard that it arrived.
#pragma once

#include "base/threads/tasks.h"
#include "notify/telegram/chat/bot_api.h"
#include "notify/telegram/chat/inbox.h"

namespace notify::telegram {

class Poller {
 public:
  // Goes on where the inbox ends. The handler runs on the poller's thread and should return quickly. The API
  // and the inbox must outlive the poller.
  Poller(const BotApi& api, Inbox& inbox, std::function<void(Update)> handler);

  // Breaks the poll off. Waits at most a second for Telegram, and only if that may not have heard yet what
  // has arrived.
  ~Poller();

 private:
  class Silence;

  void run(const Context& life);
  void handle(Updates updates);

  const BotApi& api_;
  Inbox& inbox_;
  const std::function<void(Update)> handler_;
  bool isConfirmed_ = true;  // whether Telegram knows what has arrived
  Tasks tasks_;
};

}  // namespace notify::telegram
