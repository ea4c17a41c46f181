#include "core/assembly/amneziawg_outbounds.h"

#include "base/text/text.h"
#include "core/config/outbounds.h"

namespace core {

bool IsAmneziaWGOutbound(const json::value& outbound) {
  return EqualIgnoringCase(FindText(outbound, "protocol"), "amneziawg");
}

Result<json::value> BuildSocksBridge(const json::value& outbound, const ServerAccess& servers) {
  const std::string tag(FindText(outbound, "tag"));
  if (tag.empty()) return Fail("cannot bridge: tag must be a non-empty string");
  json::value bridge = outbound;
  bridge.get_object()["protocol"] = "socks";
  bridge.get_object()["settings"] = {{"address", "127.0.0.1"},
                                     {"port", servers.AmneziaWGEgressPort()},
                                     {"user", tag},
                                     {"pass", servers.Password}};
  return bridge;
}

Result<void> TransformAmneziaWGOutbounds(json::value& outbounds, const ServerAccess& servers) {
  if (outbounds.is_null()) return {};
  if (!outbounds.is_array()) return Fail("outbounds is not an array");
  int position = 0;
  for (json::value& outbound : outbounds.get_array()) {
    const int at = position++;
    if (!IsAmneziaWGOutbound(outbound) || IsTunnelWithoutKey(outbound)) continue;
    const json::value* tag = FindMember(outbound, "tag");
    if (tag && !tag->is_null() && !tag->is_string())
      return Fail("amneziawg outbound {}: unreadable tag: not a text", at);
    outbound = TRY(Wrap(BuildSocksBridge(outbound, servers), "amneziawg outbound {} ({})", at,
                        Quoted(FindText(outbound, "tag"))));
  }
  return {};
}

}  // namespace core
