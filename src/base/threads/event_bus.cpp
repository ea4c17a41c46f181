#include "base/threads/event_bus.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <set>
#include <thread>

#include "base/logging/logger.h"
#include "base/mutex.h"
#include "base/text/text.h"
#include "base/threads/panic.h"

namespace {

constexpr std::size_t longestQueue = 64;

constexpr std::size_t mostSingleEvents = 5;  // of one type; of more, one event stands for all
constexpr std::size_t mostNames = 10;  // of sources, in the event that stands for all

Event summaryOf(const std::string& type, std::vector<std::string> sources) {
  std::ranges::sort(sources);
  const std::size_t unnamed = sources.size() - std::min(sources.size(), mostNames);
  sources.resize(sources.size() - unnamed);
  return {.Type = type, .Source = Join(sources, ", ") + (unnamed ? fmt::format(" (+{})", unnamed) : "")};
}

struct Subscriber {
  std::string name;
  EventBus::Handler handler;
  std::deque<Event> queue;
  std::set<std::string> dropped;  // the types of events that were dropped since the queue was last empty
  std::condition_variable changed;
};

// Drops the newest event that a stranger caused, or else the newest of all.
void dropOne(Subscriber& subscriber) {
  auto& queue = subscriber.queue;
  auto event = std::find_if(queue.rbegin(), queue.rend(), std::mem_fn(&Event::IsByStranger));
  if (event == queue.rend()) event = queue.rbegin();
  if (subscriber.dropped.insert(event->Type).second)
    logger::Warning("eventbus: subscriber {} queue full, dropping {}", subscriber.name, event->Type);
  queue.erase(std::prev(event.base()));
}

void handle(const Subscriber& subscriber, const Event& event) {
  if (const auto panic = CatchPanic([&] { subscriber.handler(event); }))
    logger::Error("eventbus: subscriber panicked on {}: {} | {}", event.Type, panic->Text, panic->Stack);
}

}  // namespace

void PublishTogether(const std::function<void(Event)>& publish, const std::vector<Event>& events) {
  std::map<std::string, std::vector<std::string>> sources;  // by type; "node.down" comes before "node.up"
  for (const Event& event : events) sources[event.Type].push_back(event.Source);
  for (const Event& event : events)
    if (sources[event.Type].size() <= mostSingleEvents) publish(event);
  for (auto& [type, all] : sources)
    if (all.size() > mostSingleEvents) publish(summaryOf(type, std::move(all)));
}

// The mutex guards the subscribers, too, and is free while a handler runs. Each subscriber has a worker
// thread, which ends once the bus has stopped and the handler has returned. As that may take longer than Stop
// waits, the thread is detached, and shares the subscriber and this state.
struct EventBus::State {
  Clock clock;
  Mutex mutex;
  bool stopped GUARDED_BY(mutex) = false;
  std::vector<std::shared_ptr<Subscriber>> subscribers GUARDED_BY(mutex);
  int workers GUARDED_BY(mutex) = 0;
  std::condition_variable idle;

  void work(Subscriber& subscriber) {
    UniqueLock lock(mutex);
    for (;;) {
      subscriber.changed.wait(lock, [&]() REQUIRES(mutex) { return stopped || !subscriber.queue.empty(); });
      if (stopped) break;
      const Event event = std::move(subscriber.queue.front());
      subscriber.queue.pop_front();
      if (subscriber.queue.empty()) subscriber.dropped.clear();
      lock.unlock();
      handle(subscriber, event);
      lock.lock();
    }
    if (--workers == 0) idle.notify_all();
  }
};

EventBus::EventBus(Clock clock) : state_(std::make_shared<State>()) { state_->clock = std::move(clock); }

EventBus::~EventBus() { Stop(); }

void EventBus::Publish(Event event) {
  if (!event.Timestamp) event.Timestamp = state_->clock();
  const LockGuard lock(state_->mutex);
  for (const auto& subscriber : state_->subscribers) {
    subscriber->queue.push_back(event);
    if (subscriber->queue.size() > longestQueue) dropOne(*subscriber);
    subscriber->changed.notify_one();
  }
}

void EventBus::Subscribe(std::string name, Handler handler) {
  const LockGuard lock(state_->mutex);
  if (state_->stopped) return;
  auto subscriber = std::make_shared<Subscriber>();
  subscriber->name = std::move(name);
  subscriber->handler = std::move(handler);
  std::thread([state = state_, subscriber] { state->work(*subscriber); }).detach();
  ++state_->workers;
  state_->subscribers.push_back(std::move(subscriber));
}

void EventBus::Stop() {
  UniqueLock lock(state_->mutex);
  state_->stopped = true;
  for (const auto& subscriber : std::exchange(state_->subscribers, {})) subscriber->changed.notify_one();
  state_->idle.wait_for(lock, std::chrono::seconds(5),
                        [&]() REQUIRES(state_->mutex) { return state_->workers == 0; });
}
