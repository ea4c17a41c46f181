// Passes on between the masters of this panel what they claim, so that those that run on copies of one
// database notice each other; see runtime/node/leadership.h. Only callers with the same API token hear of
// each other. Nothing is stored, as those who are alive call every 5 s. Thread-safe.
#pragma once

#include <vector>

#include "base/threads/guarded.h"
#include "base/time/time.h"

namespace nodes {

class MasterCalls {
 public:
  explicit MasterCalls(Clock steady = SteadyClock) : steady_(std::move(steady)) {}

  struct Caller {
    std::string Token;
    std::string Process;  // by which it is known
    std::string Claim;  // "" if it has none
  };

  // Remembers the caller's claim, and returns those of the latest others with commas between them, or
  // runtime::NoClaims.
  std::string Meet(Caller caller);

 private:
  struct Call {
    Caller By;
    UnixMs At = 0;
  };
  const Clock steady_;
  Guarded<std::vector<Call>> calls_;  // the latest last
};

}  // namespace nodes
