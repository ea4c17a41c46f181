// The speeds of the inbounds on nodes, computed from counters that the nodes report at irregular times.
#pragma once

#include "base/time/time.h"
#include "core/readings/traffic.h"
#include "store/nodes/inbounds.h"

namespace nodes {

// Not thread-safe.
class InboundSpeeds {
 public:
  // Returns the inbounds whose counters have grown since the last call that saw them grow. Up and Down are
  // bytes in 5 s.
  std::vector<core::Traffic> Update(const std::vector<store::InboundTotals>& totals, UnixMs now);

 private:
  struct Sample {
    std::int64_t Up = 0;
    std::int64_t Down = 0;
    UnixMs At = 0;
  };
  std::map<std::string, Sample> samples_;  // by tag
};

}  // namespace nodes
