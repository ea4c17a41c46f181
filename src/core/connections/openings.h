// Who has opened how many flows lately. Thread-safe.
#pragma once

#include <deque>
#include <string>
#include <unordered_map>

#include "base/threads/guarded.h"
#include "base/time/time.h"

namespace core {

struct Opener {
  std::string Name;
  std::size_t Flows = 0;
};

using FlowCounts = std::unordered_map<std::string, std::size_t>;  // by name

// Returns who has by far the most flows, and at least `fewest`. The name is empty if nobody stands out.
Opener GreediestOf(FlowCounts flows, std::size_t fewest);

class Openings {
 public:
  void Add(std::string_view name, UnixMs now);

  // Returns who has opened by far the most flows within five minutes, after which the core closes silent
  // ones, and counts him anew. The name is empty if nobody stands out, or has opened at least `fewest`.
  Opener TakeGreediest(UnixMs now, std::size_t fewest = 0);

 private:
  Guarded<std::deque<std::pair<UnixMs, FlowCounts>>> minutes_;  // each with its beginning
};

}  // namespace core
