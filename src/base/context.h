// Tells work when to end: because its caller gave up, or because its time is over.
//
//   const Context request = caller.WithTimeout(10s);
//   TRY(request.Check());
//   if (!request.Sleep(1s)) return request.Check();
//
// A copy is the same context. One that was made of another ends with it. Any thread may use it.
#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "base/result.h"

inline constexpr ErrorKind Cancelled;
inline constexpr ErrorKind Expired;

class Context {
 public:
  Context();  // ends only by Cancel

  Context WithCancel() const;
  Context WithTimeout(std::chrono::milliseconds time) const;

  void Cancel() const;

  bool Ended() const;
  Result<void> Check() const;  // Cancelled with "context canceled", Expired with "context deadline exceeded"

  // Answers false when the context ended first.
  bool Sleep(std::chrono::milliseconds time) const;

  // Without a deadline the largest value, 0 once it ended.
  std::chrono::milliseconds Remaining() const;

  // Calls the function once when the context ends, at once if it has, on any thread. Destroying the handle
  // takes it back and waits for a call that runs. The function must not throw.
  class Watch {
   public:
    virtual ~Watch() = default;
  };
  [[nodiscard]] std::unique_ptr<Watch> OnEnd(std::function<void()> function) const;

  // The same for Cancel alone, without a thread of its own: for waits that end after Remaining by themselves.
  [[nodiscard]] std::unique_ptr<Watch> OnCancel(std::function<void()> function) const;

 private:
  struct State;
  explicit Context(std::shared_ptr<State> state);

  std::shared_ptr<State> state_;
};
