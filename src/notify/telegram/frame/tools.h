// What the parts of the running bot work with: each gets a bundle of what it needs. All of it outlives them.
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
#include "notify/telegram/chat/chat_state.h"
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

// For all that tells something.
struct Basics {
  const telegram::Texts& Texts;
  const telegram::Messenger& Messenger;
  const PanelServices& Panel;
};

// For handlers of commands and buttons.
struct Tools : Basics {
  telegram::Screens& Screens;
};

struct WizardTools : Tools {
  AwaitedInputs& Inputs;
  ClientDrafts& Drafts;
};

struct BroadcastTools : Tools {
  const AdminChats& Admins;
  AwaitedInputs& Inputs;
  BroadcastDrafts& Drafts;
  BroadcastRunner& Runner;
  const Context Life;  // ends when the bot stops
  const std::shared_ptr<const BotApi> Api;  // which a running broadcast keeps
};

struct InviteTools : Tools {
  const AdminChats& Admins;
  ChatQueues& Alerts;
  InviteAttempts& Attempts;
};

// A reset of all traffic goes on after the bot's end.
struct ResetTools : Tools {
  const std::shared_ptr<const BotApi> Api;
  LiveNotices& Notices;
  std::atomic<bool>& IsUnderWay;
  Tasks& Background;
};

// For what the bot says by itself.
struct NewsTools : Basics {
  const AdminChats& Admins;
  ChatQueues& Alerts;  // to the admins, with a thread for each
  ReportMemory& Reports;
  const Context Life;  // ends when the bot stops
};

}  // namespace notify::telegram
