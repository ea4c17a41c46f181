// Live data for all open pages: hub.Broadcast("status", json).
//
// Sending never fails and never waits long; without an open page it does nothing. Any thread may use it.
#pragma once

#include <memory>

#include "base/json.h"
#include "base/time.h"
#include "web/http.h"

namespace web {

class Hub {
 public:
  explicit Hub(Clock clock);
  ~Hub();  // closes every connection

  // `stillWelcome` is asked before each ping; the connection is closed once it says no.
  void Join(std::shared_ptr<WebSocket> connection, std::function<bool()> stillWelcome);
  bool HasClients() const;  // ask before making a costly payload

  void Broadcast(std::string_view type, const RawJson& payload);
  void BroadcastInvalidate(
      std::string_view kind);  // the pages fetch "inbounds", "clients" or "outbounds" again
  void BroadcastXrayState(std::string_view state, std::string_view errorMsg);
  void BroadcastNotification(std::string_view title, std::string_view message, std::string_view level);

  void Stop();

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace web
