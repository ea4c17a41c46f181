// The parts of a bridge, through which the panel's own connections leave by the core: a SOCKS inbound on
// loopback, and a routing rule from it to one outbound or balancer.
#pragma once

#include "core/config/document.h"

namespace core {

// Returns a TCP-only SOCKS inbound on 127.0.0.1 without authentication.
InboundConfig EgressInbound(const std::string& tag, std::int64_t port);
bool IsEgress(const InboundConfig& inbound);

// Returns the rule from `inboundTag` to `target`, which is a balancer if `routing` has one of that name, and
// otherwise an outbound.
json::object EgressRule(const json::value& routing, const std::string& inboundTag, const std::string& target);

bool RoutingTagIsBalancer(const json::value& routing, std::string_view tag);
bool OutboundTagExists(const json::value& outbounds, std::string_view tag);

// Bridges that are opened and closed while the core runs. Their rules are always there, in front of all
// others, because the running core takes new rules only behind the old ones. Each rule leads to a balancer of
// the same tag, which the core can be told to send through any outbound.
inline constexpr int SpareBridges = 20;  // 16 outbounds are tested at once, and nodes may be, too
std::string SpareBridgeTag(int number);

// Whether `target` is the tag of a balancer or an outbound.
bool RoutingTargetExists(const json::value& routing, const json::value& outbounds, std::string_view target);

// Inserts the rules before the existing ones.
void PrependRules(json::object& routing, json::array rules);

}  // namespace core
