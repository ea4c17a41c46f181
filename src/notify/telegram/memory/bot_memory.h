// What the bot remembers beyond its restarts.
#pragma once

#include "notify/telegram/chat/inbox.h"
#include "notify/telegram/chat/screens.h"
#include "notify/telegram/memory/broadcast_runner.h"
#include "notify/telegram/memory/card_states.h"
#include "notify/telegram/memory/invite_attempts.h"
#include "notify/telegram/memory/report_memory.h"

namespace notify::telegram {

struct BotMemory {
  std::string Owner;  // the id of the bot whose updates and messages are remembered
  telegram::Inbox Inbox;
  ScreenMemory Screens;
  CardStates Cards;
  LiveNotices Notices;
  BroadcastRunner Broadcast;
  InviteAttempts Invites;
  ReportMemory Reports;
  std::atomic<bool> IsResettingTraffic = false;
  Tasks Background;  // for what goes on after the bot's end
};

}  // namespace notify::telegram
