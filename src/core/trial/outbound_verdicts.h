// Asks the core which outbounds it would start with, in the form in which it gets them (see OutboundForCore).
// Meant for those from elsewhere, of which one that the core refuses would keep all inbounds from starting.
//
// The core opens the files that an outbound names, already while it judges it: callers remove such members
// first.
#pragma once

#include <atomic>
#include <span>

#include "base/json/json.h"
#include "base/process/environment.h"
#include "base/threads/context.h"
#include "core/program/verdict_memory.h"

namespace core {

// The core gave no verdict: the time was up, or it couldn't be run or was killed.
inline constexpr ErrorKind Unjudged;

// The core refuses so many that this one's turn didn't come. The next call goes on from there.
inline constexpr ErrorKind Untried;

// Thread-safe.
class OutboundVerdicts {
 public:
  explicit OutboundVerdicts(const Environment& environment) : environment_(environment) {}

  // Returns one result for each outbound, whatever its tag. Starts a process for at most 256 new outbounds
  // and some more for each that is refused, but no more than 100, and none for those that were judged before.
  // All pass while no core is installed.
  std::vector<Result<void>> Judge(const Context& context, std::span<const json::value> outbounds);

  // The number of processes so far.
  int Runs() const { return runs_; }

 private:
  struct Question;

  using Batches = std::vector<std::span<Question>>;
  Batches ask(const Context& context, const std::string& core, std::span<Question> batch);
  Result<void> judge(const Context& context, std::span<const Question> questions);
  void answer(const std::string& core, const Question& question, const Result<void>& verdict);

  const Environment& environment_;
  VerdictMemory memory_;
  std::atomic<int> runs_ = 0;
};

}  // namespace core
