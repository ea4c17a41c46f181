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

  // For the charge, which changes the core without these locks: call it after the commit and before telling
  // the core. A change of the inbound that is under way may still send the core something older, so `catchUp`
  // runs when that change ends. It must not block.
  void Overtake(std::int64_t inboundId, std::function<void()> catchUp) {
    turns_.IfHeldOnRelease(inboundId, std::move(catchUp));
  }

 private:
  Turns<std::int64_t, LockRank::Inbound> turns_;
};

}  // namespace changes
