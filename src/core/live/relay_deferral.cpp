#include "core/live/relay_deferral.h"

#include "core/config/bind_conflicts.h"

namespace core {
namespace {

bool names(const json::value& rule, const std::set<std::string>& inboundTags, OtherRules others) {
  const auto tags = Elements(rule, "inboundTag");
  if (tags.empty()) return others == OtherRules::Included;
  return std::ranges::any_of(tags, [&](const json::value& tag) {
    return tag.is_string() && inboundTags.contains(std::string(tag.get_string()));
  });
}

// Returns the selected rules as text.
Result<std::string> selectRules(const RawJson& routing, const std::set<std::string>& inboundTags,
                                OtherRules others) {
  json::array selected;
  if (routing.Text.empty()) return SortedJson(selected);
  const json::object section = TRY(ParseJsonObject(routing.Text));
  for (const json::value& rule : Elements(section, "rules"))
    if (names(rule, inboundTags, others)) selected.push_back(rule);
  return SortedJson(selected);
}

// Returns the inbound that a deferred change was to put in place of this relay, or null.
const InboundConfig* successorOf(const InboundConfig& relay, const RelayChanges& deferred) {
  for (const InboundReplacement& change : deferred) {
    if (!change.Next) continue;
    const bool isSame =
        relay.InboundID ? change.Next->InboundID == relay.InboundID : change.Next->Port == relay.Port;
    if (isSame) return &*change.Next;
  }
  return nullptr;
}

// Returns the tags that relays were to lose or to get by the deferred changes.
std::set<std::string> movingTags(const RelayChanges& deferred) {
  std::set<std::string> tags;
  for (const InboundReplacement& change : deferred) {
    if (!change.Previous) continue;
    const InboundConfig* successor = successorOf(*change.Previous, deferred);
    if (successor && successor->Tag == change.Previous->Tag) continue;
    tags.insert(change.Previous->Tag);
    if (successor) tags.insert(successor->Tag);
  }
  return tags;
}

// Puts the running inbound of the same tag in place of each that `keepsRunning` selects, or leaves it out.
void holdInbounds(Config& config, const Config& running,
                  const std::function<bool(const InboundConfig&)>& keepsRunning) {
  std::vector<InboundConfig> inbounds;
  for (InboundConfig& inbound : config.InboundConfigs) {
    if (!keepsRunning(inbound)) inbounds.push_back(std::move(inbound));
    else if (const InboundConfig* old = FindInbound(running, inbound.Tag)) inbounds.push_back(*old);
  }
  config.InboundConfigs = std::move(inbounds);
}

}  // namespace

Config WithDeferredRelays(const Config& running, const Config& next, const RelayChanges& deferred) {
  std::vector<const InboundConfig*> held;  // the relays that stay as they are
  std::set<std::string> newTags;
  for (const InboundReplacement& change : deferred) {
    if (change.Previous) held.push_back(&*change.Previous);
    if (change.Next) newTags.insert(change.Next->Tag);
  }
  Config effective = next;
  std::set<std::string> moving = movingTags(deferred);
  bool isAdjusted = !moving.empty();
  holdInbounds(effective, running, [&](const InboundConfig& inbound) {
    if (inbound.IsRelay) return newTags.contains(inbound.Tag);
    const bool isInTheWay = std::ranges::any_of(
        held, [&](const InboundConfig* relay) { return ExcludeEachOther(inbound, *relay); });
    isAdjusted = isAdjusted || isInTheWay;
    return isInTheWay;
  });
  for (const InboundConfig* relay : held)
    if (!FindInbound(effective, relay->Tag)) effective.InboundConfigs.push_back(*relay);

  const auto rulesDiffer = [&](const std::set<std::string>& tags, OtherRules others) {
    return RoutingRulesDiffer(running.RouterConfig, next.RouterConfig, tags, others);
  };
  if (!isAdjusted || !rulesDiffer(moving, OtherRules::Ignored)) return effective;
  effective.RouterConfig = running.RouterConfig;
  effective.OutboundConfigs = running.OutboundConfigs;
  holdInbounds(effective, running, [&](const InboundConfig& inbound) {
    return !inbound.IsRelay && rulesDiffer({inbound.Tag}, OtherRules::Included);
  });
  return effective;
}

bool RoutingRulesDiffer(const RawJson& running, const RawJson& next, const std::set<std::string>& inboundTags,
                        OtherRules others) {
  const auto before = selectRules(running, inboundTags, others);
  const auto after = selectRules(next, inboundTags, others);
  return !before || !after || *before != *after;
}

bool ExcludeEachOther(const InboundConfig& a, const InboundConfig& b) {
  if (a.Tag == b.Tag) return true;
  return a.Port > 0 && a.Port == b.Port && !RawBindConflicts({.InboundConfigs = {a, b}}).empty();
}

}  // namespace core
