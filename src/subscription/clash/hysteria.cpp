#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "subscription/clash/protocols.h"
#include "subscription/clash/stream.h"

namespace subscription::clash {
namespace {

void applyObfuscation(json::object& proxy, const json::value& stream) {
  const json::object* settings = FindSalamander(stream);
  if (!settings) return;
  const auto size = ParseHysteriaPacketSize(FindText(*settings, "packetSize"));
  proxy["obfs"] = size ? "gecko" : "salamander";
  proxy["obfs-password"] = FindText(*settings, "password");
  if (!size) return;
  proxy["obfs-min-packet-size"] = size->Min;
  proxy["obfs-max-packet-size"] = size->Max;
}

bool isPortRange(const std::string& text) {
  const std::vector<std::string> bounds = Split(text, '-');
  return bounds.size() <= 2 && std::ranges::all_of(bounds, [](const std::string& bound) {
           return IsPort(ParseInteger(Trim(bound)).value_or(0));
         });
}

// mihomo refuses a range that is written with a colon, and anything else that isn't a list of ports.
std::string hopPorts(const json::value& stream) {
  std::string ports = HysteriaHopPorts(stream);
  std::ranges::replace(ports, ':', '-');
  return std::ranges::all_of(Split(ports, ','), isPortRange) ? ports : "";
}

}  // namespace

Proxy HysteriaProxy(std::string_view auth, const json::value& stream, const ClientTls& tls) {
  if (auth.empty() || HasTwoSidedMask(At(stream, "finalmask"), "udp", "salamander")) return std::nullopt;
  json::object proxy{{"type", "hysteria2"}, {"udp", true}, {"password", auth}};
  ApplyQuicTls(proxy, tls);
  SetIfGiven(proxy, "client-fingerprint", tls.Fingerprint.value_or(""));
  applyObfuscation(proxy, stream);
  SetIfGiven(proxy, "ports", hopPorts(stream));
  return proxy;
}

}  // namespace subscription::clash
