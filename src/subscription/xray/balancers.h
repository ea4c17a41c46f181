// Configurations in which the client's core chooses among several inbounds by itself.
#pragma once

#include "base/json/json.h"
#include "model/inbounds/hosts.h"

namespace subscription {

// Returns the "pingConfig" of the balancers that measure latency, from the setting subJsonObservatory. An
// unusable value gets its default.
json::object ObservatoryConfig(const std::string& setting);

struct BalancerCandidate {
  std::int64_t InboundId = 0;
  const json::object* Outbound = nullptr;
};

// Returns nullopt if no candidate belongs to one of the balancer's inbounds.
std::optional<json::object> BuildBalancerConfig(const SubBalancer& balancer,
                                                const std::vector<BalancerCandidate>& candidates,
                                                const json::object& frame, const json::object& observatory);

}  // namespace subscription
