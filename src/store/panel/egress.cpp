/*
 * Turns an inbound's tag into the address of a local SOCKS5 proxy, or into an empty string for a
 * direct connection. Both public methods end in proxyAt, which asks portOf_ for the port and
 * remembers per tag why it got none.
 */
#include "store/panel/egress.h"

#include "base/logging/logger.h"
#include "model/inbounds/tags.h"

namespace store {

std::string Egress::PanelEgressProxyURL() const {
  const auto outbound = settings_.Get<&AllSetting::PanelOutbound>();
  logger::WarnIfFailed(outbound, "panel outbound can't be read");
  if (!outbound || outbound->empty()) return "";
  return proxyAt(PanelEgressTag, fmt::format("panel outbound [{}]", *outbound));
}

std::string Egress::NodeEgressProxyURL(std::int64_t nodeId) const {
  const std::string tag = NodeEgressInboundTag(nodeId);
  return proxyAt(tag, fmt::format("node outbound [{}]", tag));
}

std::string Egress::proxyAt(const std::string& tag, const std::string& wanted) const {
  const std::optional<std::int64_t> port = portOf_ ? portOf_(tag) : std::nullopt;
  std::string cause;
  if (!port) cause = "Xray is not running";
  else if (!*port) cause = "the egress bridge is not in the running config";
  // An empty cause is stored too, so a failure after a recovery is news again, while a repeated
  // one stays silent.
  const bool isNews = [&] {
    const auto causes = causes_.Lock();
    return std::exchange((*causes)[tag], cause) != cause;
  }();
  if (cause.empty()) return fmt::format("socks5://127.0.0.1:{}", *port);
  if (isNews) logger::Warning("{} is set but {}, using a direct connection", wanted, cause);
  return "";
}

}  // namespace store
