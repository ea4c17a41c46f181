// Waits for a library's call that can't be interrupted, but not for ever.
//
//   const auto handle = AwaitCall<Handle>(context, [host] { return connect(host); });
#pragma once

#include <condition_variable>
#include <memory>
#include <optional>
#include <thread>

#include "base/mutex.h"
#include "base/threads/context.h"

// Runs the call on a thread of its own and returns its result, or nullopt once the context has ended. The
// call then goes on by itself, so it must own whatever it uses. It must not throw. Throws std::system_error
// if no thread can be started.
template <class T, class Call>
std::optional<T> AwaitCall(const Context& context, Call call) {
  struct State {
    ::Mutex Mutex;
    std::condition_variable Changed;
    std::optional<T> Result GUARDED_BY(Mutex);
  };
  const auto state = std::make_shared<State>();
  std::thread([state, call = std::optional<Call>(std::move(call))]() mutable {
    T result = (*call)();
    call.reset();  // with what it owns, which the caller may count
    const LockGuard lock(state->Mutex);
    state->Result = std::move(result);
    state->Changed.notify_all();
  }).detach();
  const auto watch = context.OnCancel([state] {
    const LockGuard lock(state->Mutex);
    state->Changed.notify_all();
  });
  UniqueLock lock(state->Mutex);
  while (!state->Result && !context.Ended())
    state->Changed.wait_for(lock,
                            std::min<std::chrono::milliseconds>(context.Remaining(), std::chrono::hours(1)));
  return std::move(state->Result);
}
