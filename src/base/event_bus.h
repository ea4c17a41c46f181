// Hands events from whoever notices something to whoever tells people about it.
//
// Publishing never waits: an event that finds a full queue is dropped with a warning. Each subscriber has one
// worker, which gets the events in order.
#pragma once

#include <any>
#include <functional>
#include <memory>
#include <string>

#include "base/time.h"

struct Event {
  std::string Type;  // "login.attempt", "xray.crash" ...
  std::string Source;
  std::any Data;  // the record that belongs to the type, see model/events.h
  UnixMs Timestamp = 0;  // filled when it is published
};

class EventBus {
 public:
  using Handler = std::function<void(const Event&)>;

  explicit EventBus(Clock clock);
  ~EventBus();  // stops

  void Publish(Event event);

  // Replaces an earlier subscriber of that id.
  void Subscribe(const std::string& id, Handler handler);
  void Unsubscribe(const std::string& id);

  // Waits at most 5 s for running handlers.
  void Stop();

 private:
  struct State;
  std::shared_ptr<State> state_;
};
