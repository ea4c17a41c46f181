/*
 * Passes lines from many threads to one writing thread through a string that collects them. Add
 * appends to it and hands out a ticket, the running number of the line; the thread takes the whole
 * string, writes it without the lock, and then publishes the last ticket it covered. Await and the
 * destructor compare tickets with that number, for a limited time. The thread shares ownership of
 * the state, which therefore survives the outlet if a write hangs.
 */
#include "base/logging/log_outlet.h"

#include <condition_variable>
#include <thread>

#include <fmt/format.h>

#include "base/mutex.h"

namespace {

using namespace std::chrono_literals;

constexpr auto patience = 100ms;
constexpr auto patienceAtEnd = 1s;
constexpr std::size_t mostWaiting = 4 << 20;

}  // namespace

// `added` counts the lines that wait, are being written or were written. While `isStuck`, the thread has been
// writing for longer than anybody should wait.
struct LogOutlet::State {
  std::function<void(std::string_view)> write;
  Mutex mutex;
  std::condition_variable arrived;
  std::condition_variable left;
  std::string waiting GUARDED_BY(mutex);
  Ticket added GUARDED_BY(mutex) = 0;
  Ticket written GUARDED_BY(mutex) = 0;
  std::uint64_t dropped GUARDED_BY(mutex) = 0;  // only while others wait
  bool isStuck GUARDED_BY(mutex) = false;
  bool isEnding GUARDED_BY(mutex) = false;

  void Run() {
    UniqueLock lock(mutex);
    for (;;) {
      arrived.wait(lock, [this]() REQUIRES(mutex) { return isEnding || !waiting.empty(); });
      // Checked after waking, so that lines still waiting at the end are written before the thread
      // stops.
      if (waiting.empty()) return;
      std::string lines = std::exchange(waiting, {});
      if (dropped) lines += fmt::format("({} lines were dropped here)\n", std::exchange(dropped, 0));
      // Noted before unlocking, as lines may arrive during the write. If 3 were added before and a
      // fourth comes meanwhile, `written` becomes 3 and the fourth's ticket stays open.
      const Ticket last = added;
      lock.unlock();
      write(lines);
      lock.lock();
      written = last;
      // Lines that came during a slow write keep the outlet marked as stuck until the thread has
      // caught up.
      if (waiting.empty()) isStuck = false;
      left.notify_all();
    }
  }
};

// The thread may be stuck in a write for ever, so nobody joins it.
LogOutlet::LogOutlet(std::function<void(std::string_view)> write) : state_(std::make_shared<State>()) {
  state_->write = std::move(write);
  std::thread([state = state_] { state->Run(); }).detach();
}

LogOutlet::~LogOutlet() {
  State& state = *state_;
  UniqueLock lock(state.mutex);
  state.isEnding = true;
  state.arrived.notify_one();
  state.left.wait_for(lock, patienceAtEnd,
                      [&]() REQUIRES(state.mutex) { return state.written == state.added; });
}

LogOutlet::Ticket LogOutlet::Add(std::string_view line) const {
  State& state = *state_;
  const LockGuard lock(state.mutex);
  // A text above the limit is accepted when nothing else waits, so a single large one isn't
  // refused for ever.
  if (!state.waiting.empty() && state.waiting.size() + line.size() > mostWaiting) {
    ++state.dropped;
    return 0;
  }
  state.waiting += line;
  state.arrived.notify_one();
  // Counting starts at 1, which leaves 0 to mean a dropped line.
  return ++state.added;
}

void LogOutlet::Await(Ticket ticket) const {
  if (ticket == 0) return;
  State& state = *state_;
  UniqueLock lock(state.mutex);
  if (!state.left.wait_for(lock, patience,
                           [&]() REQUIRES(state.mutex) { return state.written >= ticket || state.isStuck; }))
    state.isStuck = true;
}
