// What changes ask of the rooms above, on any thread. The first two may only set a flag or clear a cache.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace changes {

struct Hooks {
  std::function<void()> NeedRestart = [] {};  // the core could not take a stored change live
  std::function<void()> InvalidateSubData = [] {};  // subscriptions read their clients anew

  // After counters were set to zero. They log what fails; the last may take seconds.
  std::function<void(const std::vector<std::string>& emails)> ResetMtprotoQuotas = [](const auto&) {};
  std::function<void()> ResetAllMtprotoQuotas = [] {};
  std::function<void(const std::vector<std::int64_t>& nodeIds)> DeliverNodeResets = [](const auto&) {};
};

}  // namespace changes
