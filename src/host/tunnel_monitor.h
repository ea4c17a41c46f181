// Restarts the core when the tunnel that carries the panel's own requests is dead.
//
// It fetches a page through the tunnel every minute; any answer is a good one. Three failures in a row
// restart the core, which cuts all clients off, so the pause after a restart doubles until an answer comes.
#pragma once

#include "net/http_client.h"

namespace host {

class TunnelMonitor {
 public:
  struct Hooks {
    std::function<std::string()> Page;  // address of the page
    std::function<std::string()> Proxy;  // "" when the panel's requests go out directly
    std::function<bool()> CoreRuns;
    std::function<Result<void>()> RestartCore;
  };

  TunnelMonitor(const net::HttpClient& client, Hooks hooks) : client_(client), hooks_(std::move(hooks)) {}

  void Run(const Context& context);  // until the context ends

  std::chrono::seconds Check(const Context& context);  // one round; answers the pause until the next

 private:
  bool answers(const Context& context, const std::string& proxy);
  std::chrono::seconds restart();

  const net::HttpClient& client_;
  const Hooks hooks_;
  int failures_ = 0;
  int restarts_ = 0;  // since the last answer
  bool toldOfNoTunnel_ = false;
};

}  // namespace host
