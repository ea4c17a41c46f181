// The part of a panel that each restart recreates, so that it reads the settings again: the site, the
// websocket hub, the event bus and the periodic jobs.
#pragma once

#include "api/frame/hub.h"
#include "api/site.h"
#include "app/jobs.h"
#include "app/panel.h"
#include "base/threads/scheduler.h"
#include "web/sessions.h"
#include "wiring/notify.h"

namespace app {

// The objects that requests use. Shared, so that a request that outlasts the server keeps them alive.
struct Front {
  Front(Panel& panel, web::Sessions sessions, api::SiteOptions options);

  EventBus Events;
  api::Hub Hub;
  const web::Sessions Sessions;
  const std::shared_ptr<wiring::Notify> Notify;
  const api::Services Services;
  const api::Site Site;
};

class PanelServer {
 public:
  // Starts serving requests. The periodic jobs wait for StartJobs.
  static Result<std::unique_ptr<PanelServer>> Start(Panel& panel,
                                                    std::shared_ptr<const web::Listener> listener);
  void StartJobs();

  std::shared_ptr<Front> SharedFront() const { return front_; }

  // Stops accepting requests, and gives those in progress ten seconds to finish.
  void StopRequests() { server_->Stop(); }

  // Stops the periodic jobs, including their runs outside the schedule.
  void StopJobs();

  void StopDiscordCommands() { front_->Notify->EndCommands(); }
  void StopTelegram() { front_->Notify->Telegram.Stop(); }

  // Call it before StopEvents, which would wait for the messages under way.
  void StopMessages() { front_->Notify->Stop(); }

  void StopEvents() { front_->Events.Stop(); }
  void StopLiveData() { front_->Hub.Stop(); }

 private:
  PanelServer(Panel& panel, std::shared_ptr<Front> front, TimeZone zone);

  Panel& panel_;
  const std::shared_ptr<Front> front_;
  const std::vector<PeriodicJob> jobs_;  // made before the core starts; see tellEndedClients
  Scheduler scheduler_;
  Tasks tasks_;
  std::unique_ptr<web::Server> server_;
};

}  // namespace app
