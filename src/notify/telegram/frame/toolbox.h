// Builds and owns what the parts of one bot work with.
//
//   Toolbox box(life, {.Api = api, .Admins = admins, .Language = "en-US", ...});
//   ShowHome(box.Handlers, actor);
#pragma once

#include "notify/telegram/frame/router.h"
#include "notify/telegram/frame/tools.h"
#include "notify/telegram/memory/bot_memory.h"

namespace notify::telegram {

// The panel's services, of which the toolbox hands each part those that it needs.
struct PanelServices {
  const ::Environment& Environment;
  db::Database& Database;
  const store::Settings& Settings;
  core::XrayService& Xray;
  host::Monitor& Monitor;
  const host::Hindrances& Hindrances;
  const host::Backups& Backups;
  const subscription::LinkProvider& Links;
  changes::Directory& Directory;
  changes::ClientResets& ClientResets;
  const Clock Now;
};

class Toolbox {
 public:
  struct Sources {
    std::shared_ptr<const BotApi> Api;
    AdminChats Admins;
    std::string Language;
    TimeZone Zone;
    const web::Languages& Languages;
    const PanelServices& Panel;
    BotMemory& Memory;
  };
  Toolbox(const Context& life, Sources sources);

 private:
  const std::shared_ptr<const BotApi> api_;
  const AdminChats admins_;
  const Texts texts_;
  const Messenger messenger_;
  Screens screens_;
  AwaitedInputs inputs_;
  ClientDrafts drafts_;
  BroadcastDrafts broadcasts_;
  ChatQueues alerts_;

 public:
  const BotApi& Api = *api_;
  const Tools Handlers;
  const ClientTools Clients;
  const LinkTools Links;
  const ReportTools Reports;
  const WizardTools Wizard;
  const InviteTools Invites;
  const MaintenanceTools Maintenance;
  const BroadcastTools Broadcast;
  const NewsTools News;
  const Router::Sources Routing;
};

}  // namespace notify::telegram
