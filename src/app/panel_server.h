// The part of a panel that each restart makes anew, so that it reads the settings afresh: the site behind the
// listener, live data, events and periodic jobs.
#pragma once

#include "api/site.h"
#include "app/panel.h"
#include "base/scheduler.h"
#include "web/hub.h"
#include "web/sessions.h"

namespace app {

// What requests use. Those that outlast a stop of the server keep it alive.
struct Front {
  Front(Panel& panel, web::Sessions sessions, api::SiteOptions options);

  EventBus Events;
  web::Hub Hub;
  const web::Sessions Sessions;
  const api::Services Services;
  const api::Site Site;
};

class PanelServer {
 public:
  // Answers requests from now on.
  static Result<std::unique_ptr<PanelServer>> Start(Panel& panel,
                                                    std::shared_ptr<const web::Listener> listener);
  void StartJobs();

  std::shared_ptr<Front> SharedFront() const { return front_; }

  // Its parts end one after the other, as the panel says. Requests that run get ten seconds.
  void StopRequests() { server_->Stop(); }
  void StopJobs();
  void StopEvents() { front_->Events.Stop(); }
  void StopLiveData() { front_->Hub.Stop(); }

 private:
  PanelServer(Panel& panel, std::shared_ptr<Front> front, TimeZone zone);

  Panel& panel_;
  const std::shared_ptr<Front> front_;
  Scheduler scheduler_;
  Tasks tasks_;
  std::unique_ptr<web::Server> server_;
};

}  // namespace app
