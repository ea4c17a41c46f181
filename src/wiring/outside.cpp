#include "wiring/outside.h"

#include "base/text/text.h"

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
      Documents(Http, Proxy, storage.Now) {}

std::string AddressOr(const Environment& environment, const char* variable, const char* usual) {
  const std::string address = Trim(environment.Get(variable));
  return address.empty() ? usual : address;
}

std::string KeysFolder(const Environment& environment) {
  const std::string folder = environment.Get("TOLVI_KEYS_FOLDER");
  return folder.empty() ? environment.GetDBFolderPath() + "/keys" : folder;
}

}  // namespace wiring
