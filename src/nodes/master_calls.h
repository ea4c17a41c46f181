// What a node remembers of its masters' calls, for panels that run on copies of one database: whether another
// of them is at work here, too, and which has taken over last. Only callers with the same API token hear of
// each other. Nothing is stored, as those who are alive call every 5 s. Thread-safe.
#pragma once

#include <map>

#include "base/threads/guarded.h"
#include "base/time/time.h"

namespace nodes {

class MasterCalls {
 public:
  explicit MasterCalls(Clock steady = SteadyClock) : steady_(std::move(steady)) {}

  struct Caller {
    std::string Token;
    std::string Process;  // "" for a panel that doesn't tell it
    std::string Claim;  // see runtime::Leadership::Claim
  };

  // Notes that the caller manages this panel's inbounds.
  void Note(const Caller& caller);

  // Returns what runtime::Leadership::Hear takes: the latest term, its proof, and how many milliseconds ago
  // another panel has called that was here before the caller. "" if nobody of the line has called yet.
  std::string OthersOf(const Caller& caller) const;

 private:
  struct Calls {
    UnixMs First = 0;
    UnixMs Last = 0;
  };
  struct Line {
    std::int64_t Term = 0;
    std::string Proof;
    std::map<std::string, Calls> Processes;
  };
  using Lines = std::map<std::pair<std::string, std::string>, Line>;  // by token and id

  const Clock steady_;
  Guarded<Lines> lines_;
};

}  // namespace nodes
