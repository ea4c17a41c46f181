#include "subscription/clash/protocols.h"

#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "model/protocols/shadowsocks.h"
#include "net/address_guard.h"

namespace subscription::clash {
namespace {

constexpr std::string_view vmessCiphers[] = {"auto",        "none",        "zero",
                                             "aes-128-gcm", "aes-128-cfb", "chacha20-poly1305"};

// The ciphers that mihomo knows besides the 2022 methods.
constexpr std::string_view shadowsocksCiphers[] = {
    "none",        "aes-128-gcm", "aes-192-gcm", "aes-256-gcm",   "chacha20-ietf-poly1305",
    "aes-128-cfb", "aes-192-cfb", "aes-256-cfb", "chacha20-ietf", "xchacha20-ietf-poly1305",
    "aes-128-ctr", "aes-192-ctr", "aes-256-ctr", "xchacha20",     "rc4-md5"};

// From the core's name to mihomo's.
constexpr std::pair<std::string_view, std::string_view> shadowsocksAliases[] = {
    {"plain", "none"},
    {"aead_aes_128_gcm", "aes-128-gcm"},
    {"aead_aes_256_gcm", "aes-256-gcm"},
    {"chacha20-poly1305", "chacha20-ietf-poly1305"},
    {"aead_chacha20_poly1305", "chacha20-ietf-poly1305"},
    {"xchacha20-poly1305", "xchacha20-ietf-poly1305"},
    {"aead_xchacha20_poly1305", "xchacha20-ietf-poly1305"},
};

// Returns the first keys, with room for those that callers add.
json::object newProxy(std::string_view type) {
  json::object proxy(20);
  proxy["type"] = type;
  proxy["udp"] = true;
  return proxy;
}

// Returns the keys in standard base64, or "" if they don't fit the cipher.
std::string shadowsocks2022Password(std::string_view cipher, std::string_view password) {
  std::vector<std::string> keys = Split(password, ':');
  if (keys.size() > 1 && Shadowsocks2022NoMultiUser(cipher)) return "";
  for (std::string& key : keys) {
    const auto bytes = Base64DecodeAny(key);
    if (!bytes || bytes->size() != Shadowsocks2022KeyBytes(cipher)) return "";
    key = Base64Encode(*bytes);
  }
  return Join(keys, ":");
}

// Returns false for an invalid key. An empty one is left out.
bool putWireguardKey(json::object& proxy, std::string_view name, std::string_view key) {
  const auto hex = KeyToHex(key);
  if (hex) SetIfGiven(proxy, name, Base64Encode(HexDecode(*hex).value()));
  return hex.has_value();
}

std::string_view stripCIDR(std::string_view address) { return address.substr(0, address.find('/')); }

}  // namespace

Proxy VlessProxy(std::string_view id, std::string_view flow, std::string_view encryption) {
  if (id.empty()) return std::nullopt;
  json::object proxy = newProxy("vless");
  proxy["uuid"] = id;
  SetIfGiven(proxy, "flow", flow);
  if (const std::string trimmed = Trim(encryption); trimmed != "none")
    SetIfGiven(proxy, "encryption", trimmed);
  return proxy;
}

Proxy VmessProxy(std::string_view id, std::string_view cipher) {
  if (id.empty()) return std::nullopt;
  json::object proxy = newProxy("vmess");
  proxy["uuid"] = id;
  proxy["alterId"] = 0;
  const std::string name = LowerAscii(Trim(cipher));
  proxy["cipher"] =
      std::ranges::count(vmessCiphers, name) ? name : "auto";  // the server follows the client's choice
  return proxy;
}

Proxy TrojanProxy(std::string_view password) {
  if (password.empty()) return std::nullopt;
  json::object proxy = newProxy("trojan");
  proxy["password"] = password;
  return proxy;
}

Proxy ShadowsocksProxy(std::string_view method, std::string_view password) {
  std::string cipher = LowerAscii(Trim(method));
  for (const auto& [alias, name] : shadowsocksAliases)
    if (cipher == alias) cipher = name;
  const bool is2022 = Shadowsocks2022KeyBytes(cipher) != 0;
  const std::string secret = is2022 ? shadowsocks2022Password(cipher, password) : std::string(password);
  if (secret.empty() || !(is2022 || std::ranges::count(shadowsocksCiphers, cipher))) return std::nullopt;
  json::object proxy = newProxy("ss");
  proxy["cipher"] = cipher;
  proxy["password"] = secret;
  return proxy;
}

Proxy WireguardProxy(const WireguardKeys& keys, const std::vector<std::string>& addresses) {
  json::object proxy = newProxy("wireguard");
  if (keys.Private.empty() || !putWireguardKey(proxy, "private-key", keys.Private) ||
      !putWireguardKey(proxy, "public-key", keys.ServerPublic) ||
      !putWireguardKey(proxy, "pre-shared-key", keys.PreShared))
    return std::nullopt;
  for (const std::string& prefix : addresses)
    if (const std::string address = Trim(stripCIDR(prefix)); net::Address::Parse(address))
      proxy[address.contains(':') ? "ipv6" : "ip"] = address;
  if (!proxy.contains("ip") && !proxy.contains("ipv6")) return std::nullopt;
  return proxy;
}

bool IsPort(std::int64_t number) { return number >= 1 && number <= 65535; }

Proxy WithServer(Proxy proxy, std::string_view address, std::int64_t port) {
  const std::string_view host = WithoutBrackets(address);
  if (!proxy || host.empty() || host.find_first_of("[]") != host.npos || !IsPort(port)) return std::nullopt;
  (*proxy)["server"] = host;
  (*proxy)["port"] = port;
  return proxy;
}

}  // namespace subscription::clash
