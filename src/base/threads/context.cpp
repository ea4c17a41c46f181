/*
 * Contexts are handles to shared states that form a tree. Cancellation is pushed down: each
 * derived state registers a stop callback with its parent. Deadlines are not pushed; a derived
 * state takes the earlier of its own and its parent's when it is made, and compares it with the
 * clock when asked. Waiting for a deadline therefore takes a sleeping thread, which OnEnd starts
 * only if there is one.
 */
#include "base/threads/context.h"

#include <condition_variable>
#include <optional>
#include <stop_token>
#include <thread>

#include "base/mutex.h"

using Time = std::chrono::steady_clock::time_point;
using std::chrono::milliseconds;

namespace {

Time after(milliseconds time) {
  constexpr milliseconds longest = std::chrono::hours(24 * 365 * 100);  // more would overflow the clock
  return std::chrono::steady_clock::now() + std::min(time, longest);
}

bool hasPassed(Time deadline) {
  return deadline != Time::max() && std::chrono::steady_clock::now() >= deadline;
}

// An expired context can't be cancelled, so that Check keeps reporting the first cause. `stop` is a copy
// because a callback may drop the context's last owner.
void cancel(std::stop_source stop, Time deadline) {
  if (!hasPassed(deadline)) stop.request_stop();
}

}  // namespace

// The order of the members matters: `parent` is initialised first, as `deadline` is computed from
// it, and `parentEnd` is destroyed first, which unregisters the callback while the parent still
// exists.
struct Context::State {
  State() = default;
  State(std::shared_ptr<State> from, Time end)
      : parent(std::move(from)), deadline(std::min(parent->deadline, end)) {
    // If the parent is already cancelled, this runs the callback at once, so `stop` and `deadline`
    // must be set by then. It captures copies and doesn't need this state.
    parentEnd.emplace(parent->stop.get_token(),
                      [stop = stop, deadline = deadline] { cancel(stop, deadline); });
  }

  std::shared_ptr<State> parent;  // kept alive, so that it passes on its own parent's cancellation
  std::stop_source stop;
  Time deadline = Time::max();
  std::optional<std::stop_callback<std::function<void()>>> parentEnd;
};

namespace {

class CancelWatch : public Context::Watch {
 public:
  CancelWatch(const std::stop_token& token, std::function<void()> function)
      : callback_(token, [function = std::move(function)] {
          const auto kept = function;  // it may destroy this watch
          kept();
        }) {}

 private:
  std::stop_callback<std::function<void()>> callback_;
};

// A deadline triggers no stop callback, so a thread waits for it.
class DeadlineWatch : public Context::Watch {
 public:
  // The thread sleeps on a derived context, which ends with `context` or when the destructor
  // cancels it. Only in the first case has `context` itself ended, and the function is called.
  DeadlineWatch(const Context& context, std::function<void()> function)
      : wanted_(context.WithCancel()), thread_([context, wanted = wanted_, function = std::move(function)] {
          wanted.Sleep(milliseconds::max());
          if (context.Ended()) function();
        }) {}
  ~DeadlineWatch() override {
    wanted_.Cancel();
    // The function may destroy its own watch, and a thread can't join itself. It can run on
    // detached, as it owns all that it captured.
    if (thread_.get_id() == std::this_thread::get_id()) thread_.detach();
    else thread_.join();
  }

 private:
  Context wanted_;
  std::thread thread_;
};

}  // namespace

Context::Context() : Context(std::make_shared<State>()) {}
Context::Context(std::shared_ptr<State> state) : state_(std::move(state)) {}

Context Context::WithCancel() const { return Context(std::make_shared<State>(state_, Time::max())); }
Context Context::WithTimeout(milliseconds time) const {
  return Context(std::make_shared<State>(state_, after(time)));
}

// Callbacks run on the cancelling thread, so it must not hold a lock that one of them takes.
void Context::Cancel() const { cancel(state_->stop, state_->deadline); }

bool Context::Ended() const { return state_->stop.stop_requested() || hasPassed(state_->deadline); }

Result<void> Context::Check() const {
  // A stop is only requested before the deadline, so it is the first cause even if the deadline
  // has passed since.
  if (state_->stop.stop_requested()) return FailAs(Cancelled, "context canceled");
  if (hasPassed(state_->deadline)) return FailAs(Expired, "context deadline exceeded");
  return {};
}

bool Context::Sleep(milliseconds time) const {
  Mutex mutex;
  std::condition_variable_any wake;
  UniqueLock lock(mutex);
  // The predicate is never true, so only a cancellation or the time ends the wait, not a spurious
  // wake-up.
  wake.wait_until(lock, state_->stop.get_token(), std::min(after(time), state_->deadline),
                  [] { return false; });
  return !Ended();
}

milliseconds Context::Remaining() const {
  if (state_->stop.stop_requested()) return milliseconds::zero();
  if (state_->deadline == Time::max()) return milliseconds::max();
  const auto left = state_->deadline - std::chrono::steady_clock::now();
  // Rounds up, so that 0.4 ms left gives 1 and not 0, which would mean that the context has ended.
  return std::max(std::chrono::ceil<milliseconds>(left), milliseconds::zero());
}

std::unique_ptr<Context::Watch> Context::OnEnd(std::function<void()> function) const {
  if (state_->deadline == Time::max()) return OnCancel(std::move(function));
  return std::make_unique<DeadlineWatch>(*this, std::move(function));
}

std::unique_ptr<Context::Watch> Context::OnCancel(std::function<void()> function) const {
  return std::make_unique<CancelWatch>(state_->stop.get_token(), std::move(function));
}
