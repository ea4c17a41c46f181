#include "wiring/outside.h"

namespace wiring {
namespace {

std::optional<std::int64_t> portInCore(const core::XrayService& xray, const std::string& inboundTag) {
  if (!xray.IsXrayRunning()) return std::nullopt;
  const auto config = xray.CurrentProcess()->GetConfig();
  const core::InboundConfig* inbound = FindInbound(*config, config->Names->Tags().Of(inboundTag));
  return inbound ? inbound->Port : 0;
}

}  // namespace

Outside::Outside(Storage& storage, Core& core)
    : Egress(storage.Settings, [&core](const std::string& tag) { return portInCore(core.Xray, tag); }),
      Documents(
          Http, [this] { return Egress.PanelEgressProxyURL(); }, storage.Now) {}

}  // namespace wiring
