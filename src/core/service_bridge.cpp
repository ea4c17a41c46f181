// XrayService's temporary bridges: an inbound, and a rule that leads from it to one outbound of the running
// core.
#include "base/logger.h"
#include "core/config/egress_bridge.h"
#include "core/service.h"
#include "net/listen_trial.h"

namespace core {
namespace {

json::object routingOf(const Config& config) {
  return ParseJsonObject(config.RouterConfig.Text).value_or(json::object());
}

}  // namespace

void XrayService::WithOutboundBridge(std::int64_t nodeId, const std::string& outboundTag,
                                     const std::function<void(const std::string& proxyUrl)>& work) {
  const Result<Bridge> bridge = openBridge(nodeId, outboundTag);
  if (!bridge) return work("");
  const auto close = [this](const Bridge* open) { closeBridge(*open); };
  const std::unique_ptr<const Bridge, decltype(close)> closing(&*bridge, close);
  work(bridge->ProxyUrl);
}

Result<XrayService::Bridge> XrayService::openBridge(std::int64_t nodeId, const std::string& outboundTag) {
  const std::lock_guard turn(planning_);
  const auto run = TRY(latest_.Reachable());
  const net::ReservedPort port = TRY(net::ReservedPort::Take());
  const std::string tag =
      fmt::format("node-test-{}-{}", nodeId,
                  std::chrono::system_clock::now().time_since_epoch() / std::chrono::nanoseconds(1));
  const BuiltPieces built = TRY(loader_.Build({.Inbounds = {ToJson(EgressInbound(tag, port.Number()))}}));
  TRY(run->Api->AddInbound(built.Inbounds.front()));
  run->BridgeRules[tag] = EgressRule(routingOf(*run->Process->GetConfig()), tag, outboundTag);
  const Result<void> loaded = loadBridges(*run);
  if (loaded) return Bridge{run, tag, fmt::format("socks5://127.0.0.1:{}", port.Number())};
  run->BridgeRules.erase(tag);
  (void)run->Api->DelInbound(tag);
  restoreRouting(*run);
  return tl::unexpected(loaded.error());
}

// Also needed after a failed load, because the core drops its old rules before it refuses new ones.
void XrayService::restoreRouting(Run& run) {
  const Result<void> restored = loadBridges(run);
  if (restored) return;
  logger::Warning("restore routing after node bridge failed: {}", restored.error().Text);
  run.Notes.LoseTrack();
  MayLack("its routing");
}

void XrayService::closeBridge(const Bridge& bridge) {
  const std::lock_guard turn(planning_);
  if (latest_.Running() != bridge.To) return;  // that core is gone, and its bridges with it
  bridge.To->BridgeRules.erase(bridge.Tag);
  restoreRouting(*bridge.To);
  if (const auto removed = bridge.To->Api->DelInbound(bridge.Tag); !removed)
    logger::Warning("remove temp node bridge inbound failed: {}", removed.error().Text);
}

// Loads the recorded routing, with the rules of all open bridges in front of it.
Result<void> XrayService::loadBridges(Run& run) {
  const auto config = run.Process->GetConfig();
  json::object routing = routingOf(*config);
  json::array rules;
  for (const auto& [tag, rule] : run.BridgeRules) rules.push_back(rule);
  PrependRules(routing, std::move(rules));
  const BuiltPieces built = TRY(loader_.Build({.Routing = RawJson{CompactJson(routing)}}));
  const std::lock_guard turn(restart_);
  Result<void> loaded = run.Api->ApplyRoutingConfig(*built.Routing);
  overrides_.Reapply(*run.Api, *config);
  return loaded;
}

}  // namespace core
