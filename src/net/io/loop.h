// An event loop on a thread of its own, for code that moves packets and must never block.
//
// Every object that is given a loop belongs to its thread: create, use and destroy it there, and destroy it
// before the loop. Other threads get in through Post and Call alone. Callbacks run one at a time; an
// exception in one is logged and the loop goes on.
#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "base/result.h"

namespace net {

using Moment = std::chrono::steady_clock::time_point;

class Loop {
 public:
  // `name` is the thread's name, and appears in the log.
  static Result<std::unique_ptr<Loop>> Start(std::string name);

  // Runs the work that is still queued, then joins the thread.
  ~Loop();

  // Queues the work and returns at once. Work runs in the order of posting. Thread-safe.
  void Post(std::move_only_function<void()> work);

  // Runs the work on the loop and waits for it; on the loop's own thread it runs directly. Thread-safe.
  void Call(const std::function<void()>& work);
};

// A one-shot timer. Its callback may set it again or destroy it; destroying it cancels it.
class Timer {
 public:
  Timer(Loop& loop, std::function<void()> expired);
  ~Timer();

  // Replaces any earlier deadline. One that has passed expires in the loop's next round, never inside the
  // call.
  void SetAt(Moment deadline);

  void Cancel();
};

}  // namespace net
