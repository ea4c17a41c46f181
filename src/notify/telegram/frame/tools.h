// What the parts of the running bot work with. A file of handlers takes the bundle that holds what it needs,
// and offers its rows:
//
//   std::vector<Action> LinkActions(const LinkTools& tools);
//
// All that a bundle refers to outlives the handlers.
#pragma once

#include "changes/clients/directory.h"
#include "changes/clients/resets.h"
#include "core/service.h"
#include "host/hindrances.h"
#include "host/monitor.h"
#include "host/upkeep/backups.h"
#include "model/panel/telegram.h"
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

// For all that tells something of the panel and its clients.
struct Basics {
  const telegram::Texts& Texts;
  const telegram::Messenger& Messenger;
  db::Database& Database;
  core::XrayService& Xray;  // knows who is online
  const host::Hindrances& Hindrances;
  const Clock Now;
};

// Sends a notice with a text that needs no values.
inline void Tell(const Basics& basics, const Recipient& to, std::string_view text) {
  basics.Messenger.Notice(to, basics.Texts(text));
}

// For commands and buttons that open a screen.
struct Tools : Basics {
  telegram::Screens& Screens;
  const CardStates& Cards;  // for buttons that change something
};

// Returns what an action runs that only shows something to whoever has pressed its button:
//
//   {.Code = "home", .Run = Showing(tools, ShowHome)}
template <class Bundle, class Show>
auto Showing(const Bundle& tools, Show show) {
  return [&tools, show](const Press& press) {
    tools.Messenger.Answer(press.Query);
    show(tools, press.By);
  };
}

struct ClientTools : Tools {
  changes::Directory& Directory;
  changes::ClientResets& Resets;
};

struct LinkTools : Tools {
  const store::Settings& Settings;
  const subscription::LinkProvider& Links;
};

struct ReportTools : Tools {
  const store::Settings& Settings;
  host::Monitor& Monitor;
};

struct WizardTools : Tools {
  changes::Directory& Directory;
  AwaitedInputs& Inputs;
  ClientDrafts& Drafts;
};

struct InviteTools : Tools {
  changes::Directory& Directory;
  const AdminChats& Admins;
  ChatQueues& Alerts;  // to the admins, with a thread for each
  InviteAttempts& Attempts;
};

// A reset of all traffic goes on after the bot's end.
struct MaintenanceTools : Tools {
  const ::Environment& Environment;
  changes::ClientResets& Resets;
  const std::shared_ptr<const BotApi> Api;
  LiveNotices& Notices;
  std::atomic<bool>& IsResetting;
  Tasks& Background;
};

struct BroadcastTools : Basics {
  const AdminChats& Admins;
  AwaitedInputs& Inputs;
  BroadcastDrafts& Drafts;
  BroadcastRunner& Runner;
  const Context Life;  // ends when the bot stops
  const std::shared_ptr<const BotApi> Api;  // which a running broadcast keeps
};

struct BackupTools : Basics {
  const ::Environment& Environment;
  const store::Settings& Settings;
  const host::Backups& Backups;
  const AdminChats& Admins;
  const Context Life;  // ends when the bot stops
};

// For what the bot says by itself: alerts, and the scheduled report, which a backup may follow.
struct NewsTools : BackupTools {
  host::Monitor& Monitor;
  ReportMemory& Reports;
};

}  // namespace notify::telegram
