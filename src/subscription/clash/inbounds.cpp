#include "subscription/clash/inbounds.h"

#include "base/json_members.h"
#include "base/text.h"
#include "model/protocols/client_values.h"
#include "model/protocols/tuic.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "subscription/clash/stream.h"
#include "subscription/clash/tunnels.h"
#include "subscription/collect/account.h"
#include "subscription/collect/overrides.h"

namespace subscription::clash {
namespace {

Proxy accountOf(const Entry& entry, const Endpoint& endpoint, std::string_view security) {
  const std::string& protocol = entry.Inbound->Row.Protocol;
  const json::value& settings = entry.Inbound->Settings;
  if (protocol == "vless")
    return VlessProxy(ApplyVlessRoute(entry.Client.ID, endpoint.VlessRoute), VlessFlow(entry, security),
                      FindText(settings, "encryption"));
  if (protocol == "vmess") return VmessProxy(entry.Client.ID, NormalizeVmessSecurity(entry.Client.Security));
  if (protocol == "trojan") return TrojanProxy(entry.Client.Password);
  if (protocol == "shadowsocks")
    return ShadowsocksProxy(FindText(settings, "method"), ShadowsocksPassword(entry));
  return std::nullopt;
}

// For the protocols that run over a stream of the core.
Proxy buildStreamProxy(const Entry& entry, const Endpoint& endpoint) {
  json::object stream = StreamData(entry.Inbound->Stream);
  ApplyForceTls(endpoint, stream);
  ApplyExternalProxyTLSToStream(endpoint, stream);
  ApplyHostStreamOverrides(endpoint, stream);
  Proxy proxy = accountOf(entry, endpoint, FindText(stream, "security"));
  if (!proxy || !ApplyStream(*proxy, stream)) return std::nullopt;
  if (json::object* reality = FindObject(*proxy, "reality-opts"); reality && endpoint.MihomoX25519)
    (*reality)["support-x25519mlkem768"] = false;
  return proxy;
}

void applyHysteriaObfuscation(json::object& proxy, const json::value& stream) {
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

Proxy buildHysteriaProxy(const Entry& entry, const Endpoint& endpoint) {
  // mihomo refuses version 1 without bandwidths, which an inbound doesn't have.
  if (EqualJson(At(entry.Inbound->Settings, "version"), 1)) return std::nullopt;
  const json::value& stream = entry.Inbound->Stream;
  if (HasTwoSidedMask(At(stream, "finalmask"), "udp", "salamander")) return std::nullopt;
  const json::value& tls = At(stream, "tlsSettings");
  const json::value& settings = At(tls, "settings");
  json::object proxy{{"type", "hysteria2"}, {"udp", true}, {"password", entry.Client.Auth}};
  SetIfGiven(proxy, "sni", endpoint.Sni.empty() ? FindText(tls, "serverName") : endpoint.Sni);
  SetIfGiven(proxy, "alpn", TextsOf(At(tls, "alpn")));
  if (At(settings, "allowInsecure") == true || endpoint.AllowInsecure) proxy["skip-cert-verify"] = true;
  SetIfGiven(proxy, "client-fingerprint", FindText(settings, "fingerprint"));
  SetIfGiven(proxy, "fingerprint", MihomoCertFingerprint(TextsOf(At(settings, "pinnedPeerCertSha256"))));
  SetIfGiven(proxy, "fingerprint", MihomoCertFingerprint(endpoint.PinnedPeerCertSha256));
  applyHysteriaObfuscation(proxy, stream);
  SetIfGiven(proxy, "ports", hopPorts(stream));
  return proxy;
}

Proxy buildTuicProxy(const Entry& entry, const Endpoint& endpoint) {
  const auto server = TuicServerOf(entry.Inbound->Settings);
  if (!server || entry.Client.ID.empty() || entry.Client.Password.empty()) return std::nullopt;
  json::object proxy{{"type", "tuic"},
                     {"uuid", entry.Client.ID},
                     {"password", entry.Client.Password},
                     {"congestion-controller", server->CongestionControl},
                     {"udp-relay-mode", server->UDPRelayMode},
                     {"reduce-rtt", server->ZeroRTTHandshake}};
  SetIfGiven(proxy, "alpn", endpoint.AlpnList.empty() ? server->ALPN : endpoint.AlpnList);
  SetIfGiven(proxy, "sni", endpoint.Sni.empty() ? server->SNI : endpoint.Sni);
  std::vector<std::string> pins = endpoint.PinnedPeerCertSha256;
  pins.push_back(entry.Inbound->CertificatePin);
  if (endpoint.AllowInsecure) proxy["skip-cert-verify"] = true;
  else SetIfGiven(proxy, "fingerprint", MihomoCertFingerprint(pins));
  return proxy;
}

Proxy buildPlainWireguardProxy(const Entry& entry) {
  if (HasTwoSidedMask(At(entry.Inbound->Stream, "finalmask"), "udp")) return std::nullopt;
  return BuildWireguardProxy(entry);
}

Proxy protocolKeys(const Entry& entry, const Endpoint& endpoint) {
  const std::string& protocol = entry.Inbound->Row.Protocol;
  if (protocol == "hysteria") return buildHysteriaProxy(entry, endpoint);
  if (protocol == "tuic") return buildTuicProxy(entry, endpoint);
  if (protocol == "wireguard") return buildPlainWireguardProxy(entry);
  if (protocol == "amneziawg") return BuildAmneziaWGProxy(entry);
  return buildStreamProxy(entry, endpoint);
}

const std::string& serverOf(const Entry& entry, const Endpoint& endpoint) {
  const std::string& address = endpoint.Address;
  const bool isWildcard = address.empty() || address == "0.0.0.0" || address == "::" || address == "[::]";
  return isWildcard && entry.Inbound->Row.Protocol == "tuic" ? entry.Address : address;
}

}  // namespace

Proxy BuildProxy(const Entry& entry, const Endpoint& endpoint) {
  Proxy proxy = protocolKeys(entry, endpoint);
  if (proxy) SetIfGiven(*proxy, "ip-version", endpoint.MihomoIpVersion);
  return WithServer(std::move(proxy), serverOf(entry, endpoint),
                    endpoint.Port.value_or(entry.Inbound->Row.Port));
}

std::string_view TransportInName(const InboundView& inbound) {
  const std::string& protocol = inbound.Row.Protocol;
  if (protocol == "hysteria") return "quic";
  if (protocol == "tuic") return "tuic";
  if (protocol == "wireguard" || protocol == "amneziawg") return "";
  return inbound.Network;
}

}  // namespace subscription::clash
