// Delivers events from the code that detects them to the notifiers.
//
// Publishing never waits for a handler. Each subscriber has a queue of 64 events and a thread that handles
// them in order. When it is full, an event is dropped, with one warning for each type until it is empty
// again. Thread-safe.
#pragma once

#include <any>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/time/time.h"

struct Event {
  std::string Type;  // "login.attempt", "xray.crash" ...
  std::string Source;
  std::any Data;  // the record that belongs to the type, see model/events.h
  UnixMs Timestamp = 0;  // Publish fills it in if it is 0
  bool IsByStranger = false;  // anybody can cause any number of these, so a full queue drops them first
};

// Publishes events that have happened at once, such as those of all nodes behind a line that was cut. For
// more than a few of one type, one event without data stands for all; its source names them.
void PublishTogether(const std::function<void(Event)>& publish, const std::vector<Event>& events);

class EventBus {
 public:
  using Handler = std::function<void(const Event&)>;

  explicit EventBus(Clock clock);
  ~EventBus();  // calls Stop

  void Publish(Event event);

  // The log calls the subscriber `name`. The handler must own what it uses, as it may outlast the bus.
  void Subscribe(std::string name, Handler handler);

  // No handler starts afterwards. Waits at most 5 s for running handlers.
  void Stop();

 private:
  struct State;
  std::shared_ptr<State> state_;
};
