// A way out for log lines that holds nobody up, whatever becomes of it: a terminal that was stopped, a pipe
// that nobody reads, a disk that hangs. What doesn't get out in time is dropped, and counted in its place.
//
//   const auto ticket = outlet.Add("a line\n");
//   outlet.Await(ticket);  // without a lock that others need
//
// Thread-safe.
#pragma once

#include <functional>
#include <memory>
#include <string_view>

class LogOutlet {
 public:
  // `write` runs on a thread of the outlet's own, and gets whole lines.
  explicit LogOutlet(std::function<void(std::string_view lines)> write);

  // Waits for what is still to be written, but for a second at most. `write` is destroyed on its thread.
  ~LogOutlet();

  LogOutlet(const LogOutlet&) = delete;

  using Ticket = std::uint64_t;  // 0 for a line that was dropped, or none at all

  // Never waits. Lines leave in the order in which they were added.
  Ticket Add(std::string_view line) const;

  // Returns once the line is written, so that it isn't lost if the process is killed. Gives up after a tenth
  // of a second, and from then on at once until the outlet flows again.
  void Await(Ticket ticket) const;

 private:
  struct State;

  const std::shared_ptr<State> state_;
};
