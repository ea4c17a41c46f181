// Live data for all open pages: hub.Broadcast("status", json).
//
// Sending never fails and never waits long; without an open page it does nothing. Any thread may use it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "base/json.h"
#include "base/time.h"
#include "web/http.h"

namespace web {

class Hub {
 public:
  explicit Hub(Clock clock, std::chrono::milliseconds betweenPings = std::chrono::seconds(54));
  ~Hub() { Stop(); }

  // `stillWelcome` is asked before each ping; the connection is closed once it says no.
  void Join(std::shared_ptr<WebSocket> connection, std::function<bool()> stillWelcome);
  bool HasClients() const;  // ask before making a costly payload

  // Of quick changes of "inbounds" and "outbounds" only the newest is sent. What is too long becomes a hint
  // to fetch that data.
  void Broadcast(std::string_view type, const RawJson& payload);

  // The pages fetch "inbounds", "clients" or "outbounds" again.
  void BroadcastInvalidate(std::string_view kind);
  void BroadcastXrayState(std::string_view state, std::string_view errorMsg);
  void BroadcastNotification(std::string_view title, std::string_view message, std::string_view level);

  void Stop();  // closes every connection

 private:
  using Moment = std::chrono::steady_clock::time_point;

  struct Member {
    std::shared_ptr<WebSocket> connection;
    std::function<bool()> stillWelcome;
  };
  struct Message {
    std::string type;
    std::string text;
  };
  struct Brake {
    Moment release;
    std::string waiting;  // "" for none
  };

  void run();
  void handle(Message message);
  void releaseBrakes();
  void ping();
  void send(const std::string& text);
  Moment nextTurn() const;

  const Clock clock_;
  const std::chrono::milliseconds betweenPings_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Message> queue_;
  std::vector<Member> members_;
  bool stopping_ = false;

  // Of the hub's own thread.
  std::map<std::string, Brake> brakes_;  // by type
  Moment nextPing_;
  std::thread thread_;
};

}  // namespace web
