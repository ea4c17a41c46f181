// Tells whether a PostgreSQL server still answers. A server that hangs, or whose line was cut without a word,
// keeps its connections open and is silent on them. Thread-safe; all connections to a server share one.
//
//   if (silentFor > 1s) pulse.Ask();
//   if (pulse.IsAway()) return FailAs(Unreachable, "{}", DoesNotAnswer);
#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <string>

#include "base/logging/logger.h"
#include "base/threads/tasks.h"

namespace db {

// What calls fail with while the server is away. The log tells of that only when it begins and when it ends.
inline constexpr std::string_view DoesNotAnswer = "the database does not answer";
inline constexpr std::string_view CannotConnect = "connect to PostgreSQL: ";  // and the reason

// Whether libpq's reason for not connecting holds a server's own words, such as "FATAL:  too many clients".
bool IsOfServer(std::string_view refusal);

class PostgresPulse {
 public:
  explicit PostgresPulse(std::string dsn) : dsn_(std::move(dsn)) {}

  // Asks the server on a connection of its own, unless it has answered within the last seconds. Doesn't wait
  // for the answer.
  void Ask();

  // Like Ask, for somebody who was just told `reason` in place of a connection.
  void AskAfterRefusal(std::string_view reason);

  // Whether the server left the last question unanswered for 3 s. It is then asked again and again, until it
  // answers.
  bool IsAway() const { return isAway_; }

  // See Database::EndWaits.
  void EndWaits() { waitsEnd_ = true; }
  bool WaitsEnd() const { return waitsEnd_; }

 private:
  using Time = std::chrono::steady_clock::time_point;

  void ask();
  void tell(std::string_view trouble);
  bool endTrouble();
  void askUntilAnswered(const Context& context);
  bool isAnswered(const Context& context) const;

  const std::string dsn_;
  std::atomic<bool> isAway_ = false;
  std::atomic<bool> waitsEnd_ = false;
  std::atomic<bool> isAsking_ = false;
  std::atomic<Time> answered_{};
  std::deque<logger::KnownTrouble> told_;  // of whoever has set isAsking_
  Tasks tasks_;  // the last member, as its thread uses the others
};

}  // namespace db
