// Cancellation and deadlines. A context ends when it is cancelled or when its deadline passes.
//
//   const Context request = caller.WithTimeout(10s);
//   TRY(request.Check());
//   if (!request.Sleep(1s)) return request.Check();
//
// Copies share their state. A derived context ends when its parent does. Thread-safe.
#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "base/result.h"

inline constexpr ErrorKind Cancelled;
inline constexpr ErrorKind Expired;

class Context {
 public:
  // A root context, without a deadline.
  Context();

  // Derives a context that can be cancelled without cancelling this one.
  Context WithCancel() const;

  // Derives a context that ends after `time` at the latest.
  Context WithTimeout(std::chrono::milliseconds time) const;

  void Cancel() const;

  bool Ended() const;

  // Succeeds until the context ends. Then fails with Cancelled ("context canceled") or Expired ("context
  // deadline exceeded"), whichever happened first.
  Result<void> Check() const;

  // Returns false if the context ended before the time was up.
  bool Sleep(std::chrono::milliseconds time) const;

  // The time until the deadline: milliseconds::max() without one, 0 once the context has ended.
  std::chrono::milliseconds Remaining() const;

  // A registered callback. Destroying it unregisters the callback and waits for a call in progress.
  class Watch {
   public:
    virtual ~Watch() = default;
  };

  // Calls `function` once when the context ends, or right away if it already has. The call may come on any
  // thread and must not throw. Costs a thread if the context has a deadline.
  [[nodiscard]] std::unique_ptr<Watch> OnEnd(std::function<void()> function) const;

  // Like OnEnd, but ignores the deadline and so needs no thread. For waits that use Remaining() as their
  // timeout.
  [[nodiscard]] std::unique_ptr<Watch> OnCancel(std::function<void()> function) const;

 private:
  struct State;
  explicit Context(std::shared_ptr<State> state);

  std::shared_ptr<State> state_;
};
