// The part of a panel that each restart makes anew, so that it reads the settings afresh: the site behind the
// listener, live data, events and periodic jobs.
#pragma once

#include "api/site.h"
#include "app/panel.h"
#include "base/scheduler.h"
#include "web/hub.h"
#include "web/sessions.h"

namespace app {

class PanelServer {
 public:
  // Answers requests from now on.
  static Result<std::unique_ptr<PanelServer>> Start(Panel& panel,
                                                    std::shared_ptr<const web::Listener> listener);
  void StartJobs();

  std::shared_ptr<EventBus> Events() const { return {front_, &front_->Events}; }

  // Its parts end one after the other, as the panel says. Requests that run get ten seconds.
  void StopRequests() { server_->Stop(); }
  void StopJobs();
  void StopEvents() { front_->Events.Stop(); }
  void StopLiveData() { front_->Hub.Stop(); }

 private:
  // What requests use. Those that outlast a stop keep it alive.
  struct Front {
    Front(Panel& panel, web::Sessions sessions, api::SiteOptions options);

    EventBus Events;
    web::Hub Hub;
    const web::Sessions Sessions;
    const api::Services Services;
    const api::Site Site;
  };

  PanelServer(Panel& panel, std::shared_ptr<Front> front, TimeZone zone);

  Panel& panel_;
  const std::shared_ptr<Front> front_;
  Scheduler scheduler_;
  Tasks tasks_;
  std::unique_ptr<web::Server> server_;
};

}  // namespace app
