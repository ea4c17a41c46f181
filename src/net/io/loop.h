// An event loop on a thread of its own, for code that moves packets and must never block.
//
// Every object that is given a loop belongs to its thread: create, use and destroy it there, and destroy it
// before the loop. Other threads get in through Post and Call alone. Callbacks run one at a time; an
// exception in one is logged and the loop goes on.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "base/files/descriptor.h"
#include "base/mutex.h"
#include "base/result.h"
#include "net/io/callback.h"

namespace net {

using Moment = std::chrono::steady_clock::time_point;

inline Moment Now() { return std::chrono::steady_clock::now(); }

class Timer;
class Watch;
template <class... Outcome>
class LastCall;

class Loop {
 public:
  // `name` is the thread's name, and appears in the log.
  static Result<std::unique_ptr<Loop>> Start(std::string name);

  // Runs the work that is still queued, then joins the thread.
  ~Loop();

  using Work = std::move_only_function<void()>;

  // Queues the work and returns at once. Work runs in the order of posting. Thread-safe.
  void Post(Work work);

  // Runs the work on the loop and waits for it; on the loop's own thread it runs directly. Thread-safe.
  void Call(const std::function<void()>& work);

 private:
  friend class Timer;
  friend class Watch;
  template <class... Outcome>
  friend class LastCall;

  explicit Loop(std::string name);
  void run();
  void wait();
  bool setAlarm();
  void runWatches();
  void runTimers();
  bool runPosted();
  void guarded(const std::function<void()>& callback);
  static void runNext(std::weak_ptr<Work> work);
  void schedule(Timer& timer);
  void unschedule(Timer& timer);
  void settle(std::size_t place);

  const std::string name_;
  Descriptor poller_;
  Descriptor bell_;  // an eventfd, written when work is posted
  Descriptor alarm_;  // a timerfd
  Moment alarmAt_ = Moment::max();
  Moment expiredUntil_;
  bool stopping_ = false;
  std::vector<Timer*> timers_;  // a binary heap, the earliest first
  std::vector<Watch*> ready_;  // of the current round; null if removed meanwhile
  std::vector<std::weak_ptr<Work>> next_;  // for when the present callback has returned

  Mutex mutex_;
  std::vector<Work> posted_ GUARDED_BY(mutex_);

  std::thread thread_;
};

// A one-shot timer. Its callback may set it again or destroy it; destroying it cancels it.
class Timer {
 public:
  Timer(Loop& loop, std::function<void()> expired) : loop_(loop), expired_(std::move(expired)) {}
  Timer(const Timer&) = delete;
  ~Timer();

  // Replaces any earlier deadline. One that has passed expires in the loop's next round, never inside the
  // call.
  void SetAt(Moment deadline);

  void Cancel();
  bool IsSet() const { return place_ != unset; }

 private:
  friend class Loop;
  static constexpr std::size_t unset = -1;

  Loop& loop_;
  Callback expired_;
  Moment deadline_;
  std::size_t place_ = unset;  // in the loop's heap
};

// Calls back in each round in which a descriptor is ready or has an error. The callback may destroy the
// watch. Destroy the watch before closing the descriptor.
class Watch {
 public:
  enum class For { Nothing, Reading, Writing, Both };

  // It begins with For::Nothing, for which not even errors are reported.
  Watch(Loop& loop, int descriptor, std::function<void()> ready)
      : loop_(loop), descriptor_(descriptor), ready_(std::move(ready)) {}
  Watch(const Watch&) = delete;
  ~Watch();

  // Replaces what is waited for. Fails if the system has no room for another watch.
  Result<void> Wait(For wanted);

 private:
  friend class Loop;

  Loop& loop_;
  const int descriptor_;
  Callback ready_;
  For wanted_ = For::Nothing;
};

}  // namespace net
