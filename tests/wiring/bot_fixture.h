// The Telegram bot without threads of its own: it handles updates when the test says so, and then to their
// end.
//
//   test::Bot bot(wings, test::QuickTransport(telegram, wings));
//   anna.Say("/start");
//   bot.Work();
#pragma once

#include "notify/telegram/frame/toolbox.h"
#include "wiring/notify.h"

namespace test {

class Telegram;

// A way to the stand-in on which pauses take no time, but pass for Telegram.
notify::telegram::BotApi::Sources QuickTransport(Telegram& telegram, wiring::Wings& wings);

class Bot {
 public:
  // User 42 is its only admin.
  Bot(wiring::Wings& wings, notify::telegram::BotApi::Sources transport);

  // Handles what has come since the last call.
  void Work();

 private:
  notify::Outbox outbox_{SystemClock};
  notify::telegram::BotMemory memory_;
  notify::ReportNotes discordReport_;
  const wiring::Notify notify_;
  const notify::telegram::Toolbox toolbox_;

 public:
  const notify::telegram::Toolbox& Tools = toolbox_;
};

}  // namespace test
