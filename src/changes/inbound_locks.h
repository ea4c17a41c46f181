// One lock for each inbound. Code that changes an inbound or its clients holds that lock from before it reads
// the inbound until the change is applied. So changes never interleave, and they reach the servers in the
// order of their commits.
//
// Take all that you need in one call, and none inside a write. Thread-safe.
#pragma once

#include <cstdint>

#include "changes/turns.h"

namespace changes {

class InboundLocks {
 public:
  using Turn = Turns<std::int64_t, LockRank::Inbound>::Turn;

  Turn LockInbound(std::int64_t inboundId) { return turns_.Take({inboundId}); }
  Turn LockInbounds(const std::vector<std::int64_t>& inboundIds) { return turns_.Take(inboundIds); }

 private:
  Turns<std::int64_t, LockRank::Inbound> turns_;
};

}  // namespace changes
