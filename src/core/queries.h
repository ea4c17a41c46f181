// What the running core tells about itself. All functions are thread-safe.
#pragma once

#include "core/run.h"

namespace core {

struct BalancerStatus {
  std::string Tag;
  bool Running = false;
  std::string Override;
  std::vector<std::string> Selected;

  static std::span<const Field> Fields();
};

// Returns one row for each tag. Running is false if the core is down or can't report on that balancer.
Result<std::vector<BalancerStatus>> GetBalancersStatus(const LatestRun& core,
                                                       const std::vector<std::string>& tags);

// Returns nullopt if the core isn't running, or is too old to report who is online.
Result<std::optional<std::vector<OnlineUser>>> GetOnlineUsers(const LatestRun& core);

Result<RouteTestResult> TestRoute(const LatestRun& core, const RouteTestRequest& request);

}  // namespace core
