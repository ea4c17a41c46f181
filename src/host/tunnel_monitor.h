// Restarts the core when the tunnel that carries the panel's own requests is dead.
//
// It fetches a page through the tunnel every minute; any HTTP response counts as success. Three failures in a
// row restart the core. That disconnects all clients, so the pause after a restart doubles, from 5 minutes up
// to an hour, until a check succeeds. Not thread-safe.
#pragma once

#include "net/http_client.h"

namespace host {

class TunnelMonitor {
 public:
  struct Hooks {
    std::function<std::string()> Page;  // returns the URL to fetch
    std::function<std::string()> Proxy;  // "" when the panel's requests go out directly
    std::function<bool()> CoreRuns;
    std::function<Result<void>()> RestartCore;
  };

  TunnelMonitor(const net::HttpClient& client, Hooks hooks) : client_(client), hooks_(std::move(hooks)) {}

  // Calls Check repeatedly until the context ends.
  void Run(const Context& context);

  // Runs one check and returns the pause until the next.
  std::chrono::seconds Check(const Context& context);

 private:
  bool answers(const Context& context, const std::string& proxy);
  std::chrono::seconds restart();

  const net::HttpClient& client_;
  const Hooks hooks_;
  int failures_ = 0;
  int restarts_ = 0;  // since the last success
  bool toldOfNoTunnel_ = false;
};

}  // namespace host
