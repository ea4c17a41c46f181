#include "core/config/outbounds.h"

#include "base/json/json_members.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"

namespace core {
namespace {

void collect(const json::value& stream, std::vector<std::string_view>& dialers) {
  const json::object* members = stream.if_object();
  if (!members) return;
  for (const auto& [key, value] : *members)
    if (const std::string_view tag = TextOf(&value); key == "dialerProxy" && !tag.empty())
      dialers.push_back(tag);
    else collect(value, dialers);
}

}  // namespace

const json::value* FindTag(std::span<const json::value> all, std::string_view tag) {
  const auto found = std::ranges::find_if(all, [&](const auto& one) { return FindText(one, "tag") == tag; });
  return tag.empty() || found == all.end() ? nullptr : &*found;
}

std::vector<std::string_view> DialersOf(const json::value& outbound) {
  std::vector<std::string_view> dialers;
  if (const std::string_view tag = FindText(At(outbound, "proxySettings"), "tag"); !tag.empty())
    dialers.push_back(tag);
  collect(At(outbound, "streamSettings"), dialers);
  return dialers;
}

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

bool IsTunnel(const json::value& outbound) {
  const std::string_view protocol = FindText(outbound, "protocol");
  return EqualIgnoringCase(protocol, "wireguard") || EqualIgnoringCase(protocol, "amneziawg");
}

bool IsTunnelWithoutKey(const json::value& outbound) {
  return IsTunnel(outbound) && At(At(outbound, "settings"), "secretKey") == "";
}

}  // namespace core
