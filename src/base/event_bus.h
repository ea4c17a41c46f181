// Hands events from whoever notices something to whoever tells people about it.
//
// Publishing never waits. Each subscriber has a queue of 64 events and one worker, which gets them in order;
// an event that finds the queue full is dropped with a warning. Any thread may use it.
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

  // Drops what is queued. A handler that runs is not waited for, so let it own what it uses.
  void Unsubscribe(const std::string& id);

  // No handler begins afterwards. Waits at most 5 s for running ones.
  void Stop();

 private:
  struct State;
  std::shared_ptr<State> state_;
};
