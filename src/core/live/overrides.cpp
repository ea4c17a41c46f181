#include "core/live/overrides.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/config/egress_bridge.h"

namespace core {
namespace {

// A balancer is reached from another one through a loopback outbound. That outbound's tag is the inbound tag
// of the rule that leads to the balancer.
std::string balancerLoopbackTag(const json::object& routing, std::string_view balancer) {
  for (const json::value& rule : Elements(routing, "rules")) {
    if (FindText(rule, "balancerTag") != balancer) continue;
    const json::array* tags = FindArray(rule, "inboundTag");
    if (!tags || tags->empty() || !tags->front().is_string()) continue;
    const std::string_view tag = tags->front().get_string();
    if (tag.starts_with("_bl_")) return std::string(tag);
  }
  return "";
}

// Returns the outbound tag to send for `target`: the loopback outbound that leads to it if it is a balancer,
// otherwise `target` itself.
Result<std::string> resolve(const Config& config, const std::string& target) {
  json::object routing;
  if (!config.RouterConfig.Text.empty()) routing = TRY(ParseJsonObject(config.RouterConfig.Text));
  const json::value outbounds = ParseJson(config.OutboundConfigs.Text).value_or(json::value());
  const std::string loopback = balancerLoopbackTag(routing, target);
  if (OutboundTagExists(outbounds, loopback)) return loopback;
  if (OutboundTagExists(outbounds, target)) return target;
  return Fail("override target is not an outbound in the running config: {}", Quoted(target));
}

}  // namespace

Result<void> BalancerOverrides::Set(CoreApi& api, const Router& router, const Config& running,
                                    const std::string& balancer, const std::string& target) {
  const std::string outbound = target.empty() ? "" : TRY(resolve(running, target));
  TRY(api.SetBalancerTarget(router.BalancerTag(balancer), outbound));
  if (target.empty()) targets_.erase(balancer);
  else targets_[balancer] = target;
  return {};
}

void BalancerOverrides::Reapply(CoreApi& api, const Router& router, const Config& loaded) {
  if (targets_.empty()) return;
  const json::value routing = ParseJson(loaded.RouterConfig.Text).value_or(json::value());
  std::erase_if(targets_, [&](const auto& entry) {
    const auto& [balancer, target] = entry;
    if (!RoutingTagIsBalancer(routing, balancer)) return true;
    const Result<std::string> outbound = resolve(loaded, target);
    logger::WarnIfFailed(outbound, "balancer [{}] override dropped", balancer);
    logger::WarnIfFailed(api.SetBalancerTarget(router.BalancerTag(balancer), outbound.value_or("")),
                         "re-apply override of balancer [{}] failed", balancer);
    return !outbound;
  });
}

}  // namespace core
