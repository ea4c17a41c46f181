// The timers of all peers of an engine.
//
// Every packet restarts or stops some of them, so that must be cheap: a peer stands in the queue once, at a
// moment no later than its earliest timer, and moves only when a timer is started that ends before that
// moment.
#pragma once

#include <array>
#include <chrono>
#include <map>
#include <optional>

#include "net/io/loop.h"

namespace net::wireguard {

using Duration = Moment::duration;

inline constexpr Moment never = Moment::max();

// Stands for the time of something that has not happened yet. Add to it; subtracting it overflows.
inline constexpr Moment longAgo = Moment::min();

class Peer;

using TimerQueue = std::multimap<Moment, Peer*>;

enum class Timeout {
  Wipe,  // no new session for a long time
  Retry,  // an initiation had no response
  Silence,  // data that was sent had no answer
  Keepalive,  // data that was received has no answer yet
  Persistent,  // nothing passed in either direction
};

// The timers of one peer. The queue must outlive them.
class Timers {
 public:
  Timers(TimerQueue& queue, Peer& peer) : queue_(queue), peer_(peer) { ends_.fill(never); }
  Timers(const Timers&) = delete;
  ~Timers() { moveTo(never); }

  bool Running(Timeout timeout) const { return ends_[static_cast<int>(timeout)] != never; }

  // Restarts the timer if it runs.
  void Start(Timeout timeout, Moment end);

  // Makes a running timer end no later than `latest`.
  void Shorten(Timeout timeout, Moment latest) {
    if (Running(timeout)) Start(timeout, std::min(ends_[static_cast<int>(timeout)], latest));
  }

  void Stop(Timeout timeout) { ends_[static_cast<int>(timeout)] = never; }

  // Stops and returns a timer that has ended. When there is none, the peer moves behind `now` in the queue.
  std::optional<Timeout> TakeEnded(Moment now);

 private:
  void moveTo(Moment moment);

  TimerQueue& queue_;
  Peer& peer_;
  std::array<Moment, 5> ends_;
  Moment queuedAt_ = never;
  TimerQueue::iterator place_;  // valid unless queuedAt_ is never
};

}  // namespace net::wireguard
