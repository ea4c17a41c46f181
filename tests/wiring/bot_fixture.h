// The Telegram bot without threads of its own: it handles updates when the test says so, and then to their
// end.
//
//   test::Bot bot(wings, languages, {...});
//   anna.Say("/start");
//   bot.Work();
#pragma once

#include "notify/telegram/handlers.h"
#include "wiring/notify.h"

namespace test {

class Bot {
 public:
  // User 42 is its only admin.
  Bot(wiring::Wings& wings, const web::Languages& languages, notify::telegram::BotApi::Sources transport);

  // Handles what has come since the last call.
  void Work();

 private:
  notify::telegram::BotMemory memory_;
  const wiring::Notify notify_;
  const notify::telegram::AdminChats admins_;
  const notify::telegram::Texts texts_;
  const std::shared_ptr<const notify::telegram::BotApi> api_;
  const Context life_;
  const notify::telegram::Messenger messenger_;
  notify::telegram::Screens screens_;
  notify::telegram::AwaitedInputs inputs_;
  notify::telegram::ClientDrafts drafts_;
  notify::telegram::BroadcastDrafts broadcasts_;
  std::int64_t next_ = 0;

 public:
  const notify::telegram::Tools Tools;
};

}  // namespace test
