#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/protocols/client_values.h"
#include "model/protocols/tuic.h"
#include "model/stream/finalmask.h"
#include "subscription/clash/protocols.h"
#include "subscription/clash/proxies.h"
#include "subscription/clash/stream.h"
#include "subscription/collect/client_side.h"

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

ClientTls tlsAt(const Entry& entry, const Endpoint& endpoint) {
  return TlsAt(entry, endpoint, TlsOf(entry, RealityNames::First));
}

// Builds the proxy of a protocol that runs over a stream of the core.
Proxy buildStreamProxy(const Entry& entry, const Endpoint& endpoint) {
  const ClientTls tls = tlsAt(entry, endpoint);
  json::object stream = TransportOf(entry.Inbound->Stream);
  ApplyHostStreamOverrides(endpoint, stream);
  Proxy proxy = accountOf(entry, endpoint, tls.Security);
  if (!proxy || !ApplyStream(*proxy, stream, tls)) return std::nullopt;
  if (json::object* reality = FindObject(*proxy, "reality-opts"); reality && endpoint.MihomoX25519)
    (*reality)["support-x25519mlkem768"] = false;
  return proxy;
}

Proxy buildHysteriaProxy(const Entry& entry, const Endpoint& endpoint) {
  // mihomo refuses version 1 without bandwidths, which an inbound doesn't have.
  if (EqualJson(At(entry.Inbound->Settings, "version"), 1)) return std::nullopt;
  const json::value& stream = entry.Inbound->Stream;
  ClientTls tls = tlsAt(entry, endpoint);
  tls.AllowInsecure |= At(At(At(stream, "tlsSettings"), "settings"), "allowInsecure") == true;
  return HysteriaProxy(entry.Client.Auth, stream, tls);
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
  ApplyQuicTls(proxy, tlsAt(entry, endpoint));
  if (endpoint.AllowInsecure) proxy.erase("fingerprint");  // which mihomo would check all the same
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
