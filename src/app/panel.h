// One whole panel: the wings, which live as long as the process, and the server, which each restart makes
// anew. Nothing of it is global, so one process may hold several.
//
//   const auto panel = TRY(app::Panel::Open(environment, {.Restart = ...}));
//   TRY(panel->Start());
//
// Start, Restart and Stop must all be called on the same thread.
#pragma once

#include "api/frame/repeats.h"
#include "base/limits/login_limiter.h"
#include "base/threads/guarded.h"
#include "base/threads/worker_pool.h"
#include "notify/outbox.h"
#include "notify/telegram/memory/bot_memory.h"
#include "store/panel/users.h"
#include "subscription/server.h"
#include "web/files.h"
#include "web/server.h"
#include "web/server_tls.h"
#include "wiring/wings.h"

namespace wiring {
struct Notify;
}

namespace app {

class PanelServer;
struct Front;

class Panel {
 public:
  // Requests to the process that owns the panel. No hook may block.
  struct Hooks {
    std::function<void()> Restart;  // asks it to call Panel::Restart
    std::function<void()> Replace;  // asks it to end and start the updated executable

    // Returns why the database isn't this panel's alone, or "".
    std::function<std::string()> ClaimTrouble = [] { return std::string(); };
  };

  // Opens the database and creates the first user if there is none; see NewUser.
  static Result<std::unique_ptr<Panel>> Open(const ::Environment& environment, Hooks hooks);
  static Result<std::unique_ptr<Panel>> Open(std::unique_ptr<wiring::Storage> storage, Hooks hooks);

  // Calls Stop.
  ~Panel();

  // Starts to serve requests, and the core on the first call. If it fails after a restart, call it again
  // later: everything but the server keeps running meanwhile.
  Result<void> Start();

  // Replaces the server with one that reads the settings again. The core keeps running.
  Result<void> Restart();

  // Ends everything in order. The panel can't be started again.
  void Stop();

  bool IsServing() const { return server_ != nullptr; }

  // Whether the machine lacks the address at which the panel is to listen. The panel then serves at
  // 127.0.0.1, as its clients, quotas and nodes don't depend on that address.
  bool LacksAddress() const { return lacksAddress_; }

  // Whether the address that was missing has come. Restart moves the panel there.
  bool HasAddressNow() const;

  // The URL to open in a browser.
  std::string Address() const;

  // Whether the core's executable exists.
  bool HasCore() const;

  // Restarts the core even if nothing has changed. Logs a failure.
  void RestartCore();

  // Stores the alerts that are still to be sent on disk, for the next process.
  void KeepAlerts();

  // Looks which certificates end. Until the next call, the pages tell what it has found.
  void LookAtCertificates();

  // Tells the notifiers. Does nothing while no server is running.
  void Publish(Event event);

 private:
  // These outlive the wings, whose hooks may run until they are destroyed.
  const std::unique_ptr<wiring::Storage> storage_;
  const std::function<std::string()> claimTrouble_;
  Guarded<std::shared_ptr<Front>> front_;  // of the running server
  Guarded<host::Troubles> endingCertificates_;

 public:
  const std::optional<store::FirstUser> NewUser;  // with its password, if Open has just created it
  const UnixMs ProcessStart;
  wiring::Wings Wings;

  // What the site uses and a restart must not reset.
  const web::Files FrontEnd;
  const std::string LoginKey;  // see host/login_key.h
  ::LoginLimiter LoginLimiter;
  api::Repeats Repeats{SteadyClock};
  notify::Outbox Outbox;
  notify::telegram::BotMemory TelegramMemory;
  notify::ReportNotes DiscordReport;
  WorkerPool Workers;
  Guarded<std::shared_ptr<web::ServerTls>> Tls;  // of the latest server; null for plain HTTP

 private:
  Panel(std::unique_ptr<wiring::Storage> storage, std::optional<store::FirstUser> newUser, Hooks hooks);

  enum class Reason { Restart, End };
  void stop(Reason reason);

  std::string alertsFile() const;
  Result<void> listen();
  void startCore();

  // Hooks of the wings. They forward to the running server, and do nothing while there is none.
  void notifyPages(changes::Stale stale);
  void notifyCoreState(std::string_view state, std::string_view error);
  void reload(void (wiring::Notify::*bot)());
  void reloadTelegram();
  host::Troubles troubles();

  std::shared_ptr<const web::Listener> listener_;  // stays open over a restart
  std::string listensAt_;
  bool lacksAddress_ = false;
  std::atomic<std::int64_t> port_ = 0;
  std::unique_ptr<PanelServer> server_;
  subscription::Server subscriptions_;  // serves on while the panel's own server can't start

  bool begun_ = false;
  bool hasLoadedAlerts_ = false;
  bool ended_ = false;

  Tasks tunnelWatch_;
};

}  // namespace app
