// Keeps clients out of the core for a while who use it up again and again: whoever only loses his connections
// opens them anew within a second. What is stored doesn't change. Thread-safe.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <set>

#include "base/threads/guarded.h"

namespace core {

class Pauses {
 public:
  using Moment = std::chrono::steady_clock::time_point;
  explicit Pauses(std::function<Moment()> clock = std::chrono::steady_clock::now)
      : clock_(std::move(clock)) {}

  static constexpr std::chrono::minutes Length{10};

  // Call it when a client has used up the core; he is known by his traffic row. Returns whether a pause
  // begins, as he has done so before.
  bool Note(std::int64_t client);

  // Returns those who are kept out now.
  std::set<std::int64_t> Read() const;

  // Returns whether anybody's pause has ended since the last call.
  bool TakeEnded();

 private:
  struct Offence {
    Moment Latest;
    bool IsPaused = false;  // until TakeEnded
  };

  const std::function<Moment()> clock_;
  Guarded<std::map<std::int64_t, Offence>> offences_;  // of the last hour
};

}  // namespace core
