#include "subscription/clash/external.h"

#include "base/text.h"
#include "model/links/reader.h"
#include "subscription/clash/members.h"
#include "subscription/clash/stream.h"

namespace subscription::clash {
namespace {

// `server` has "address" and "port".
Proxy reachedAt(const json::value& server, Proxy proxy) {
  return WithServer(std::move(proxy), FindText(server, "address"), IntegerOf(At(server, "port")));
}

// mihomo refuses the flows that came before Vision, and an encryption that it doesn't know.
Proxy clashVlessFromExternal(const json::value& settings) {
  const std::string_view flow = FindText(settings, "flow");
  const std::string encryption = Trim(FindText(settings, "encryption"));
  if (flow.starts_with("xtls-") && !flow.starts_with("xtls-rprx-vision")) return std::nullopt;
  if (!encryption.empty() && encryption != "none" && !encryption.starts_with("mlkem768x25519plus."))
    return std::nullopt;
  return reachedAt(settings, VlessProxy(FindText(settings, "id"), flow, encryption));
}

Proxy accountOf(std::string_view protocol, const json::value& settings) {
  if (protocol == "vless") return clashVlessFromExternal(settings);
  if (protocol == "vmess") {
    const json::value& server = FirstOf(settings, "vnext");
    const json::value& user = FirstOf(server, "users");
    return reachedAt(server, VmessProxy(FindText(user, "id"), FindText(user, "security")));
  }
  const json::value& server = FirstOf(settings, "servers");
  const std::string_view password = FindText(server, "password");
  if (protocol == "trojan") return reachedAt(server, TrojanProxy(password));
  if (protocol == "shadowsocks")
    return reachedAt(server, ShadowsocksProxy(FindText(server, "method"), password));
  return std::nullopt;
}

Proxy clashHysteriaFromExternal(const json::value& settings, const json::value& stream) {
  const std::string_view auth = FindText(At(stream, "hysteriaSettings"), "auth");
  if (auth.empty()) return std::nullopt;
  const json::value& tls = At(stream, "tlsSettings");
  json::object proxy{{"type", "hysteria2"}, {"udp", true}, {"password", auth}};
  Put(proxy, "sni", FindText(tls, "serverName"));
  PutList(proxy, "alpn", TextsOf(At(tls, "alpn")));
  Put(proxy, "client-fingerprint", FindText(tls, "fingerprint"));
  return reachedAt(settings, std::move(proxy));
}

Proxy clashWireguardFromExternal(const json::value& settings) {
  const json::value& peer = FirstOf(settings, "peers");
  const std::string endpoint = Trim(FindText(peer, "endpoint"));
  const std::size_t colon = endpoint.rfind(':');
  const bool isBareIPv6 = colon != endpoint.find(':') && !endpoint.starts_with('[');
  if (colon == endpoint.npos || isBareIPv6) return std::nullopt;
  const WireguardKeys keys{FindText(settings, "secretKey"), FindText(peer, "publicKey"),
                           FindText(peer, "preSharedKey")};
  return WithServer(WireguardProxy(keys, TextsOf(At(settings, "address"))), endpoint.substr(0, colon),
                    ParseInteger(endpoint.substr(colon + 1)).value_or(0));
}

}  // namespace

Proxy ClashProxyFromExternal(std::string_view link) {
  const auto parsed = ParseLink(link);
  if (!parsed) return std::nullopt;
  const std::string_view protocol = FindText(parsed->Outbound, "protocol");
  const json::value& settings = At(parsed->Outbound, "settings");
  const json::value& stream = At(parsed->Outbound, "streamSettings");
  if (protocol == "hysteria") return clashHysteriaFromExternal(settings, stream);
  if (protocol == "wireguard") return clashWireguardFromExternal(settings);
  Proxy proxy = accountOf(protocol, settings);
  if (!proxy || !stream.is_object() || !ApplyStream(*proxy, stream.get_object())) return std::nullopt;
  return proxy;
}

}  // namespace subscription::clash
