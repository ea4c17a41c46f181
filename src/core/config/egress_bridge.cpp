#include "core/config/egress_bridge.h"

namespace core {
namespace {

bool hasTag(const json::array* list, std::string_view tag) {
  return list && !tag.empty() &&
         std::ranges::any_of(*list, [&](const json::value& entry) { return FindText(entry, "tag") == tag; });
}

}  // namespace

InboundConfig EgressInbound(const std::string& tag, std::int64_t port) {
  return {.Listen = {R"("127.0.0.1")"},
          .Port = port,
          .Protocol = "socks",
          .Settings = {R"({"auth":"noauth","udp":false})"},
          .Tag = tag};
}

json::object EgressRule(const json::value& routing, const std::string& inboundTag,
                        const std::string& target) {
  return {{"type", "field"},
          {"inboundTag", json::array{inboundTag}},
          {RoutingTagIsBalancer(routing, target) ? "balancerTag" : "outboundTag", target}};
}

std::string SpareBridgeTag(int number) { return fmt::format("panel-bridge-{}", number); }

bool RoutingTagIsBalancer(const json::value& routing, std::string_view tag) {
  return hasTag(FindArray(routing, "balancers"), tag);
}

bool OutboundTagExists(const json::value& outbounds, std::string_view tag) {
  return hasTag(outbounds.if_array(), tag);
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
