// Pushes live data to all open pages over their websockets: hub.Broadcast("status", json).
//
// A broadcast never fails, and does nothing while no page is open. If the queue is full, it blocks for up to
// 100 ms and then drops the message. Thread-safe.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <optional>
#include <thread>

#include "base/json/json.h"
#include "base/mutex.h"
#include "base/time/time.h"
#include "web/http.h"

namespace api {

// Which pages get a message. On slow lines, our own pages ask for brief news: what grows with the number of
// clients comes to them without those that did nothing, and lists come as invalidations.
enum class Audience { Everyone, Full, Brief };

class Hub {
 public:
  explicit Hub(Clock clock, std::chrono::milliseconds betweenPings = std::chrono::seconds(54));
  ~Hub() { Stop(); }

  // Adds a connection. `stillWelcome` is called on the hub's thread before each ping; when it returns false,
  // the connection is closed. `wanted` is Full or Brief.
  void Join(std::shared_ptr<web::WebSocket> connection, std::function<bool()> stillWelcome,
            Audience wanted = Audience::Full);

  // Check this before building an expensive payload.
  bool HasClients(Audience audience = Audience::Everyone) const;

  // Messages of the types "inbounds" and "outbounds" are throttled: at most one of each is sent every 250 ms,
  // and the newest wins. A message above 10 MiB is replaced by an invalidation of its type.
  void Broadcast(std::string_view type, const RawJson& payload, Audience audience = Audience::Everyone);

  // Makes the pages fetch `kind` again: "inbounds", "clients" or "outbounds".
  void BroadcastInvalidate(std::string_view kind, Audience audience = Audience::Everyone);

  void BroadcastXrayState(std::string_view state, std::string_view errorMsg);
  void BroadcastNotification(std::string_view title, std::string_view message, std::string_view level);

  // Closes every connection and ends the hub's thread.
  void Stop();

 private:
  using Moment = std::chrono::steady_clock::time_point;

  struct Member {
    std::shared_ptr<web::WebSocket> connection;
    std::function<bool()> stillWelcome;
    Audience wanted;
  };
  struct Message {
    std::string type;
    std::string text;
    Audience audience;
  };

  // Throttles the messages of one type.
  struct Brake {
    Moment release;  // the earliest time for the next message
    std::optional<Message> waiting;  // the newest unsent message
  };

  void run();
  void handle(Message message);
  void releaseBrakes();
  void ping();
  void send(const Message& message);
  Moment nextTurn() const;

  const Clock clock_;
  const std::chrono::milliseconds betweenPings_;

  mutable Mutex mutex_;
  std::condition_variable changed_;
  std::deque<Message> queue_ GUARDED_BY(mutex_);
  std::vector<Member> members_ GUARDED_BY(mutex_);
  bool stopping_ GUARDED_BY(mutex_) = false;

  std::map<std::string, Brake> brakes_;  // by type; only for the hub's thread
  Moment nextPing_;  // only for the hub's thread
  std::thread thread_;
};

}  // namespace api
