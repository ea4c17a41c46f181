/*
 * Checks an outbound in two passes. LoadOutbound tests kinds, then the stream and mux settings,
 * and last what the protocol needs; CreateOutbound tests the rest for an outbound that has passed
 * the first. Server and user may stand in the settings themselves or in nested lists of one
 * element, a difference that serverOf and userOf hide from the other checks. They return pointers
 * into the caller's JSON, which must outlive them. The first failure ends a pass.
 */
#include "standin_core/outbound_checks.h"

#include "base/text/text.h"
#include "standin_core/credentials.h"
#include "standin_core/stream_checks.h"

namespace standin {
namespace {

// An address is private if one of the ranges holds it, a name if it has a single label or a listed
// ending: "nas" and "box.lan" are private, "lan.example.com" isn't. The endings are in lower case,
// so checkPlainText lowers the host first.
bool isPrivate(const std::string& host) {
  if (!AddressBytes(host).empty())
    return std::ranges::any_of(
        std::array{"0.0.0.0/8", "10.0.0.0/8", "100.64.0.0/10", "127.0.0.0/8", "169.254.0.0/16",
                   "172.16.0.0/12", "192.0.2.0/24", "192.168.0.0/16", "198.18.0.0/15", "198.51.100.0/24",
                   "203.0.113.0/24", "224.0.0.0/3", "::/127", "fc00::/7", "fe80::/10"},
        [&](const char* range) { return InRange(host, range); });
  const std::vector<std::string> labels = Split(host, '.');
  return labels.size() == 1 || host.ends_with("home.arpa") ||
         IsOneOf(labels.back(),
                 {"lan", "local", "localdomain", "localhost", "internal", "example", "invalid", "test"});
}

// In the flat form, server and user stand in the settings themselves.
bool isFlat(const json::object& settings) { return Has(settings, "address"); }

// An empty list fails just as one with two elements does, so callers may use the result without a
// test for null.
Result<const json::object*> onlyOne(const json::object& parent, std::string_view list) {
  const auto objects = Objects(parent, list);
  if (objects.size() != 1) return Fail("{} must have exactly one element", Quoted(list));
  return objects.front();
}

// Kinds are tested before values, so the port is compared only once it is known to be of the right
// kind. Port 0 passes here; serverWithPassword refuses it for the protocols that use it.
Result<const json::object*> serverOf(const json::object& settings, std::string_view list) {
  const json::object* server = isFlat(settings) ? &settings : TRY(onlyOne(settings, list));
  TRY(CheckKinds(*server, json::kind::string, {"address", "password", "method", "flow"}));
  TRY(CheckKinds(*server, json::kind::int64, {"port", "level"}));
  if (!Has(*server, "address")) return Fail("the server's address is missing");
  if (Number(*server, "port") < 0 || Number(*server, "port") > 65535) return Fail("the port is out of range");
  return server;
}

// For VLESS and VMess.
Result<const json::object*> userOf(const json::object& settings) {
  // The nested form leads from the settings through "vnext" to "users", with one element in each.
  // In the flat form server and user are the same object.
  const json::object* server = TRY(serverOf(settings, "vnext"));
  const json::object* user = isFlat(settings) ? server : TRY(onlyOne(*server, "users"));
  TRY(CheckId(FindText(*user, "id")));
  return user;
}

// For Trojan and Shadowsocks.
Result<const json::object*> serverWithPassword(const json::object& settings) {
  const json::object* server = TRY(serverOf(settings, "servers"));
  if (Number(*server, "port") == 0) return Fail("the server's port is missing");
  if (FindText(*server, "password").empty()) return Fail("the password is missing");
  return server;
}

// The core looks at the flat form only.
Result<void> checkPlainText(const json::object& outbound) {
  const json::object& settings = Member(outbound, "settings");
  if (!isFlat(settings) ||
      IsOneOf(FindText(Member(outbound, "streamSettings"), "security"), {"tls", "reality"}) ||
      isPrivate(LowerAscii(FindText(settings, "address"))))
    return {};
  return Fail("{} without TLS reaches only private addresses", FindText(outbound, "protocol"));
}

Result<void> loadVless(const json::object& outbound) {
  const json::object& user = *TRY(userOf(Member(outbound, "settings")));
  const std::string_view flow = FindText(user, "flow");
  if (!IsOneOf(flow, {"", "xtls-rprx-vision", "xtls-rprx-vision-udp443"}))
    return Fail("unknown flow {}", Quoted(flow));
  // With "none" the stream has to protect the connection, hence the check for plain text. A key
  // makes VLESS encrypt by itself, so that check is left out. An empty value fits neither case and
  // fails.
  const std::string_view encryption = FindText(user, "encryption");
  if (encryption == "none") return checkPlainText(outbound);
  if (!encryption.starts_with("mlkem768x25519plus.")) return Fail("\"encryption\" must be \"none\" or a key");
  return {};
}

Result<void> loadSettings(const json::object& outbound) {
  // Lower case lets "VLESS" take the same branch as "vless".
  const std::string protocol = LowerAscii(FindText(outbound, "protocol"));
  const json::object& settings = Member(outbound, "settings");
  if (protocol == "vless") return loadVless(outbound);
  if (protocol == "wireguard") return LoadWireGuard(settings);
  if (protocol == "trojan") {
    if (!FindText(*TRY(serverWithPassword(settings)), "flow").empty()) return Fail("Trojan has no flow");
    return checkPlainText(outbound);
  }
  if (protocol == "shadowsocks") {
    const std::string_view method = FindText(*TRY(serverWithPassword(settings)), "method");
    // For the 2022 methods the password is a key whose form CreateOutbound tests; the other
    // methods only have to be known ciphers.
    return Is2022(method) ? Result<void>() : CheckCipher(method);
  }
  // These protocols need only the checks inside the helpers, so the returned pointers are dropped.
  // The last branch lists the protocols that need no server here; a name found nowhere in the
  // chain is unknown.
  if (protocol == "vmess") TRY(userOf(settings));
  else if (protocol == "socks" || protocol == "http") TRY(serverOf(settings, "servers"));
  else if (!IsOneOf(protocol, {"freedom", "direct", "blackhole", "block", "dns", "loopback", "hysteria"}))
    return Fail("unknown config id: {}", protocol);
  if (protocol == "hysteria" && Number(settings, "version") != 2)
    return Fail("Hysteria must be of version 2");
  return {};
}

}  // namespace

Result<void> LoadOutbound(const json::object& outbound) {
  // Comes first, so that the steps below can take "settings", "streamSettings" and "mux" for
  // objects wherever they are present.
  TRY(CheckKinds(outbound, json::kind::string, {"tag", "protocol", "sendThrough"}));
  TRY(CheckKinds(outbound, json::kind::object, {"settings", "streamSettings", "mux"}));
  TRY(LoadStream(Member(outbound, "streamSettings")));
  const std::string_view udp443 = FindText(Member(outbound, "mux"), "xudpProxyUDP443");
  // The empty text stands for an option that isn't set.
  if (!IsOneOf(udp443, {"", "reject", "allow", "skip"}))
    return Fail("unknown \"xudpProxyUDP443\" {}", udp443);
  return loadSettings(outbound);
}

Result<void> CreateOutbound(const json::object& outbound) {
  const std::string_view protocol = FindText(outbound, "protocol");
  const json::object& settings = Member(outbound, "settings");
  if (protocol == "hysteria" && FindText(Member(outbound, "streamSettings"), "network") != "hysteria")
    return Fail("proxy/hysteria: the transport must be \"hysteria\"");
  if (protocol == "wireguard")
    for (const std::string& address : Texts(settings, "address"))
      if (!IsRange(address)) return Fail("proxy/wireguard: {} is no address", Quoted(address));
  // What follows concerns the keys of Shadowsocks alone.
  if (protocol != "shadowsocks") return {};
  const json::object& server = *TRY(serverOf(settings, "servers"));
  // A 2022 password can hold several keys parted by colons. Each is tested against the method by
  // itself, so "a:b" takes two checks and one bad key refuses the outbound.
  if (const std::string_view method = FindText(server, "method"); Is2022(method))
    for (const std::string& key : Split(FindText(server, "password"), ':')) TRY(Check2022Key(method, key));
  return {};
}

}  // namespace standin
