// What every handler of the running bot works with. All of it outlives the handlers.
//
//   std::vector<Action> ReportActions(const Tools& tools);  // a file of handlers offers its rows
#pragma once

#include "changes/clients/directory.h"
#include "changes/clients/resets.h"
#include "core/service.h"
#include "host/monitor.h"
#include "host/upkeep/backups.h"
#include "model/panel/admin_chats.h"
#include "notify/telegram/chat/chat_queues.h"
#include "notify/telegram/chat/inbox.h"
#include "notify/telegram/chat/screens.h"
#include "notify/telegram/frame/actions.h"
#include "notify/telegram/memory/broadcast_drafts.h"
#include "notify/telegram/memory/broadcast_runner.h"
#include "notify/telegram/memory/invite_attempts.h"
#include "notify/telegram/memory/report_memory.h"
#include "subscription/link_provider.h"

namespace notify::telegram {

// The panel's services that the bot uses.
struct PanelServices {
  const ::Environment& Environment;
  db::Database& Database;
  const store::Settings& Settings;
  core::XrayService& Xray;
  host::Monitor& Monitor;
  const host::Backups& Backups;
  const subscription::LinkProvider& Links;
  changes::Directory& Directory;
  changes::ClientResets& ClientResets;
  const Clock Now;
};

// What outlives the bot's restarts.
struct BotMemory {
  std::string Owner;  // the id of the bot whose updates and messages are remembered
  telegram::Inbox Inbox;
  ScreenMemory Screens;
  LiveNotices Notices;
  BroadcastRunner Broadcast;
  InviteAttempts Invites;
  ReportMemory Reports;
  std::atomic<bool> IsResettingTraffic = false;
  Tasks Background;  // for what goes on after the bot's end
};

struct Tools {
  const Context Life;  // ends when the bot stops
  const BotApi& Api;
  const std::shared_ptr<const BotApi> SharedApi;  // for work that goes on after the bot's end
  const telegram::Texts& Texts;

  // Waits for an admin's chat as long as Telegram demands, and half a minute at most for others.
  const telegram::Messenger& Messenger;

  // For whoever isn't known to the panel: gives up where Telegram demands a long wait, so that strangers
  // can't keep clients waiting.
  const telegram::Messenger& BriefMessenger;
  telegram::Screens& Screens;
  AwaitedInputs& Inputs;
  ClientDrafts& Drafts;
  BroadcastDrafts& Broadcasts;
  const AdminChats& Admins;
  ChatQueues& Alerts;  // to the admins, with a thread for each
  const PanelServices& Panel;
  BotMemory& Memory;
};

}  // namespace notify::telegram
