#include "base/json/json_members.h"
#include "subscription/clash/proxies.h"

namespace subscription::clash {
namespace {

Proxy only(const json::object& proxy, std::initializer_list<std::string_view> keys) {
  json::object kept;
  const auto keep = [&](std::string_view key) {
    if (const json::value* value = FindMember(proxy, key)) kept[key] = *value;
  };
  for (const std::string_view key : {"name", "type", "server", "port", "udp"}) keep(key);
  for (const std::string_view key : keys) keep(key);
  return kept;
}

// HTTPUpgrade passes for WebSocket, with an option that the app would ignore.
bool legacyClashNetwork(const json::object& proxy) {
  const std::string_view network = FindText(proxy, "network");
  if (network == "ws") return !FindMember(At(proxy, "ws-opts"), "v2ray-http-upgrade");
  return network == "tcp" || network == "grpc";
}

bool legacyVmessCipher(std::string_view cipher) {
  return cipher == "auto" || cipher == "none" || cipher == "aes-128-gcm" || cipher == "chacha20-poly1305";
}

// Whether the app knows the cipher, which is one that ShadowsocksProxy writes.
bool legacyShadowsocksCipher(std::string_view cipher) {
  return cipher != "none" && !cipher.starts_with("2022-");
}

}  // namespace

Proxy LegacyClashProxy(const json::object& proxy) {
  if (proxy.contains("reality-opts") || !legacyClashNetwork(proxy)) return std::nullopt;
  const std::string_view type = FindText(proxy, "type");
  const std::string_view cipher = FindText(proxy, "cipher");
  if (type == "ss" && legacyShadowsocksCipher(cipher) && !proxy.contains("plugin"))
    return only(proxy, {"password", "cipher"});
  if (type == "vmess" && legacyVmessCipher(cipher))
    return only(proxy, {"uuid", "alterId", "cipher", "network", "tls", "skip-cert-verify", "servername",
                        "grpc-opts", "ws-opts"});
  if (type == "trojan")
    return only(proxy, {"password", "alpn", "sni", "skip-cert-verify", "network", "grpc-opts", "ws-opts"});
  return std::nullopt;
}

}  // namespace subscription::clash
