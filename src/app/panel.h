// One whole panel. What it consists of stands here in the order in which it is built, and ends in the
// opposite order; nothing of it is global, so one process may hold several.
//
//   const auto panel = TRY(app::Panel::Open(environment, {.Restart = ...}));
//   TRY(panel->Start());
//
// One thread starts, restarts and stops it.
#pragma once

#include "api/login_limiter.h"
#include "app/storage.h"
#include "base/event_bus.h"
#include "changes/clients/bulk.h"
#include "changes/clients/directory.h"
#include "changes/clients/resets.h"
#include "changes/clients/transfer.h"
#include "changes/inbounds/inbounds.h"
#include "core/assembly/builder.h"
#include "core/geodata/store.h"
#include "core/service.h"
#include "core/template/template.h"
#include "host/monitor.h"
#include "host/panel_restart.h"
#include "host/panel_update.h"
#include "host/sponsors.h"
#include "host/tunnel_monitor.h"
#include "net/http_client.h"
#include "runtime/panel_router.h"
#include "store/clients/devices.h"
#include "store/panel/api_tokens.h"
#include "store/panel/egress.h"
#include "store/panel/settings_page.h"
#include "store/panel/users.h"
#include "web/files.h"
#include "web/languages.h"
#include "web/server.h"

namespace app {

class PanelServer;

class Panel {
 public:
  // Wishes that only the process can fulfil. None may wait for it.
  struct Hooks {
    std::function<void()> Restart;  // a call of Restart below
    std::function<void()> Replace;  // the end of this process and the start of the new executable
  };

  // Opens the database and makes the first user, whose password NewUser tells this once.
  static Result<std::unique_ptr<Panel>> Open(const ::Environment& environment, Hooks hooks,
                                             Clock clock = SystemClock);
  static Result<std::unique_ptr<Panel>> Open(std::unique_ptr<Storage> storage, Hooks hooks,
                                             Clock clock = SystemClock);
  ~Panel();  // stops

  // Begins to answer. When that fails after a restart, try again later: all else goes on meanwhile.
  Result<void> Start();
  Result<void> Restart();  // new settings count afterwards
  void Stop();  // for good

  bool IsServing() const { return server_ != nullptr; }
  std::string Address() const;  // to open in a browser

  bool HasCore() const;  // whether its program is in its place
  void RestartCore();

  // Hands the event to the server that runs; without one nobody hears of it.
  void Publish(Event event);

  const Clock Now;
  const std::unique_ptr<Storage> Stored;
  const std::optional<store::FirstUser> NewUser;
  const UnixMs ProcessStart;

  const net::HttpClient Http;
  store::Egress Egress;
  host::RemoteDocuments Documents;
  host::Sponsors Sponsors;
  host::PanelRestart PanelRestart;
  host::PanelUpdate PanelUpdate;

  store::Users Users;
  store::ApiTokens ApiTokens;
  store::SettingsPage SettingsPage;
  const web::Languages Languages;
  const web::Files FrontEnd;
  api::LoginLimiter LoginLimiter;

  const std::unique_ptr<core::Loader> CoreLoader;
  core::TuicRelays TuicRelays;
  const core::Builder CoreConfig;
  core::XrayService Xray;
  core::Template Template;
  core::GeodataStore Geodata;
  host::TunnelMonitor TunnelMonitor;
  host::Monitor Monitor;

  runtime::PanelRouter Runtime;
  store::ClientTombstones ClientTombstones;
  store::ClientTables ClientTables;
  changes::InboundLocks InboundLocks;
  const changes::Hooks ChangeHooks;
  changes::InboundClients InboundClients;
  changes::Directory Directory;
  changes::BulkClients BulkClients;
  changes::ClientResets ClientResets;
  changes::ClientTransfer ClientTransfer;
  store::Devices Devices;
  changes::Inbounds Inbounds;

  WorkerPool Workers;

 private:
  Panel(std::unique_ptr<Storage> storage, std::optional<store::FirstUser> newUser, web::Languages languages,
        Hooks hooks, Clock clock);

  enum class Reason { Restart, End };
  void stop(Reason reason);

  Result<void> listen();
  void startCore();
  std::optional<std::int64_t> portInCore(const std::string& inboundTag) const;

  std::shared_ptr<const web::Listener> listener_;  // stays open over a restart
  std::string listensAt_;
  std::atomic<std::int64_t> port_ = 0;
  std::unique_ptr<PanelServer> server_;

  bool begun_ = false;
  bool ended_ = false;

  std::mutex eventsMutex_;
  std::shared_ptr<EventBus> events_;  // of that server

  Tasks tunnelWatch_;
};

}  // namespace app
