#include "core/config/tunnels.h"

#include "base/json/json_members.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"

namespace core {

std::vector<std::string> TunnelsOf(const json::object& outbound) {
  std::vector<std::string> tunnels;
  if (!EqualIgnoringCase(FindText(outbound, "protocol"), "wireguard")) return tunnels;
  const json::value& settings = At(outbound, "settings");
  const auto key = [](const json::value& holder, const char* name) {
    const std::string_view text = FindText(holder, name);
    return KeyToHex(text).value_or(std::string(text));
  };
  for (const json::value& peer : Elements(settings, "peers"))
    tunnels.push_back(key(settings, "secretKey") + ' ' + key(peer, "publicKey"));
  return tunnels;
}

}  // namespace core
