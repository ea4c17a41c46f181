#include "wiring/outside.h"

namespace wiring {
namespace {

std::optional<std::int64_t> portInCore(const core::XrayService& xray, const std::string& inboundTag) {
  if (!xray.IsXrayRunning()) return std::nullopt;
  const auto config = xray.CurrentProcess()->GetConfig();
  const auto inbound = std::ranges::find(config->InboundConfigs, inboundTag, &core::InboundConfig::Tag);
  return inbound == config->InboundConfigs.end() ? 0 : inbound->Port;
}

}  // namespace

Outside::Outside(Storage& storage, Core& core)
    : Egress(storage.Settings, [&core](const std::string& tag) { return portInCore(core.Xray, tag); }),
      Documents(
          Http, [this] { return Egress.PanelEgressProxyURL(); }, storage.Now) {}

}  // namespace wiring
