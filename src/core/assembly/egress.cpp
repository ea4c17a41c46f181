#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/assembly/inbounds.h"
#include "core/assembly/steps.h"
#include "core/config/egress_bridge.h"
#include "model/inbounds/settings.h"
#include "model/inbounds/tags.h"

namespace core {
namespace {

constexpr std::int64_t firstPanelPort = 62790;
constexpr std::int64_t firstNodePort = 62800;
constexpr std::int64_t lastPort = 65535;

std::optional<std::int64_t> freePort(const Draft& draft, std::int64_t first) {
  for (std::int64_t port = first; port <= lastPort; ++port)
    if (std::ranges::find(draft.Inbounds, port, &InboundConfig::Port) == draft.Inbounds.end()) return port;
  return std::nullopt;
}

struct Bridge {
  std::string Tag;
  std::string Target;  // "": the operator's own rules decide
  std::optional<std::int64_t> Port;
  std::int64_t InboundID = 0;  // of the stored inbound that it serves, or 0

  // Parts of the warning that is logged when the bridge is skipped.
  std::string Name;
  std::string WhenTaken;
  std::string WhenNotFound;

  std::string Traffic;  // what goes through it, in the operator's words
};

void inject(Draft& draft, const Bridge& bridge, json::array& rules) {
  const bool hasTarget = !bridge.Target.empty();
  if (draft.HasInbound(bridge.Tag)) {
    logger::Warning("{}: inbound tag [{}] {}", bridge.Name, bridge.Tag, bridge.WhenTaken);
    if (bridge.InboundID) LeaveOutInbounds(draft, {{bridge.Tag, TagIsTaken, bridge.InboundID}});
  } else if (hasTarget && !draft.Routing.is_null() && !draft.Routing.is_object()) {
    logger::Warning("{}: routing section is unparsable, skipping injection: not an object", bridge.Name);
  } else if (hasTarget && !RoutingTargetExists(draft.Routing, draft.Outbounds, bridge.Target)) {
    logger::Warning("{}: target tag [{}] not found, {}", bridge.Name, bridge.Target, bridge.WhenNotFound);
    draft.Rest.MissingOutbounds.push_back(
        {bridge.Target, fmt::format("it isn't there, but {} are to leave by it", bridge.Traffic)});
  } else if (!bridge.Port) {
    logger::Warning("{}: no free port for inbound tag [{}], skipping injection", bridge.Name, bridge.Tag);
  } else {
    if (hasTarget) rules.push_back(EgressRule(draft.Routing, bridge.Tag, bridge.Target));
    draft.Inbounds.push_back(EgressInbound(bridge.Tag, *bridge.Port));
    draft.Inbounds.back().InboundID = bridge.InboundID;
  }
}

void addRules(Draft& draft, json::array rules) {
  if (!rules.empty()) PrependRules(*SectionObject(draft.Routing), std::move(rules));
}

}  // namespace

void InjectPanelEgress(Draft& draft, const std::string& target) {
  if (target.empty()) return;
  json::array rules;
  inject(draft,
         {.Tag = PanelEgressTag,
          .Target = target,
          .Port = freePort(draft, firstPanelPort),
          .Name = "panel egress",
          .WhenTaken = "already exists, skipping injection",
          .WhenNotFound = "skipping injection",
          .Traffic = "the panel's own requests"},
         rules);
  addRules(draft, std::move(rules));
}

void InjectNodeEgresses(Draft& draft, std::span<const store::NodeEgress> nodes) {
  json::array rules;
  for (const store::NodeEgress& node : nodes)
    inject(draft,
           {.Tag = NodeEgressInboundTag(node.NodeId),
            .Target = node.OutboundTag,
            .Port = freePort(draft, firstNodePort + node.NodeId),
            .Name = "node egress",
            .WhenTaken = "already exists, skipping",
            .WhenNotFound = fmt::format("skipping node [{}]", node.NodeId),
            .Traffic = fmt::format("requests to node {}", node.NodeId)},
           rules);
  addRules(draft, std::move(rules));
}

void InjectSpareBridges(Draft& draft) {
  json::object* routing = SectionObject(draft.Routing);
  json::array* balancers = routing ? SectionArray((*routing)["balancers"]) : nullptr;
  if (!balancers) return;
  json::array rules;
  for (int i = 0; i < SpareBridges; ++i) {
    const std::string tag = SpareBridgeTag(i);
    balancers->push_back({{"tag", tag}, {"selector", json::array{tag}}});
    rules.push_back(EgressRule(*routing, tag, tag));
  }
  PrependRules(*routing, std::move(rules));
}

void InjectMtprotoEgress(Draft& draft, std::span<const Inbound> inbounds) {
  for (const Inbound& inbound : inbounds) {
    if (inbound.Protocol != "mtproto" || inbound.Tag.empty()) continue;
    const json::value settings = ParseJson(inbound.Settings.Text).value_or(json::value());
    const std::int64_t port = RouteXrayPort(settings);
    if (!port || !MtprotoRoutesThroughXray(inbound.Protocol, settings)) continue;
    json::array rules;
    inject(draft,
           {.Tag = inbound.Tag,
            .Target = std::string(FindText(settings, "outboundTag")),
            .Port = port,
            .InboundID = inbound.Id,
            .Name = "mtproto egress",
            .WhenTaken = "already present in generated config, skipping bridge",
            .WhenNotFound = "skipping injection",
            .Traffic = fmt::format("connections of inbound {}", Quoted(inbound.Tag))},
           rules);
    addRules(draft, std::move(rules));
  }
}

}  // namespace core
