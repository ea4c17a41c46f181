// A way through the core for connections of the panel itself: a SOCKS inbound on loopback, and a routing rule
// that leads from it to one outbound or balancer.
#pragma once

#include "core/config/document.h"

namespace core {

InboundConfig EgressInbound(const std::string& tag, std::int64_t port);
json::object EgressRule(const json::value& routing, const std::string& inboundTag, const std::string& target);

bool RoutingTagIsBalancer(const json::value& routing, std::string_view tag);
bool OutboundTagExists(const json::value& outbounds, std::string_view tag);
bool RoutingTargetExists(const json::value& routing, const json::value& outbounds, std::string_view target);

// Puts rules in front of the others.
void PrependRules(json::object& routing, json::array rules);

}  // namespace core
