#include "core/config/egress_bridge.h"

#include "core/config/outbounds.h"

namespace core {

InboundConfig EgressInbound(const std::string& tag, std::int64_t port) {
  return {.Listen = {R"("127.0.0.1")"},
          .Port = port,
          .Protocol = "socks",
          .Settings = {R"({"auth":"noauth","udp":false})"},
          .Tag = tag};
}

bool IsEgress(const InboundConfig& inbound) {
  const InboundConfig bridge = EgressInbound(inbound.Tag, inbound.Port);
  return inbound.Protocol == bridge.Protocol && inbound.Settings == bridge.Settings;
}

json::object EgressRule(const json::value& routing, const std::string& inboundTag,
                        const std::string& target) {
  return {{"type", "field"},
          {"inboundTag", json::array{inboundTag}},
          {RoutingTagIsBalancer(routing, target) ? "balancerTag" : "outboundTag", target}};
}

std::string SpareBridgeTag(int number) { return fmt::format("panel-bridge-{}", number); }

bool RoutingTagIsBalancer(const json::value& routing, std::string_view tag) {
  return FindTag(Elements(routing, "balancers"), tag);
}

bool OutboundTagExists(const json::value& outbounds, std::string_view tag) {
  const json::array* list = outbounds.if_array();
  return list && FindTag(*list, tag);
}

bool RoutingTargetExists(const json::value& routing, const json::value& outbounds, std::string_view target) {
  return RoutingTagIsBalancer(routing, target) || OutboundTagExists(outbounds, target);
}

void PrependRules(json::object& routing, json::array rules) {
  json::value& existing = routing["rules"];
  if (const json::array* others = existing.if_array())
    rules.insert(rules.end(), others->begin(), others->end());
  existing = std::move(rules);
}

}  // namespace core
