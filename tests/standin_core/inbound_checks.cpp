/*
 * Judges the configuration of an inbound in two passes, without opening or storing anything.
 * LoadInbound checks the types of members, the address, the stream, sniffing and then the settings
 * of the protocol. CreateInbound checks what goes beyond that, such as key lengths and duplicate
 * users, and does not repeat the type checks, so it belongs after LoadInbound. In both, the first
 * failure ends the pass and becomes its result.
 */
#include "standin_core/inbound_checks.h"

#include <set>

#include "base/text/text.h"
#include "standin_core/credentials.h"
#include "standin_core/stream_checks.h"
#include "standin_core/verdict.h"

namespace standin {
namespace {

Result<void> loadAddress(const json::object& inbound) {
  std::string listen(FindText(inbound, "listen"));
  // Must come before the other checks, which treat an empty text like a missing one and would let
  // it pass.
  if (Has(inbound, "listen") && listen.empty())
    return FailAs(Panic, "panic: runtime error: index out of range [0] with length 0");
  // These listen without a port, so they return before the port is required.
  if (listen.starts_with('/') || listen.starts_with('@') || FindText(inbound, "protocol") == "tun") return {};
  // AddressBytes doesn't take brackets, so "[::1]" is checked as "::1".
  if (listen.starts_with('[') && listen.ends_with(']')) listen = listen.substr(1, listen.size() - 2);
  if (!listen.empty() && listen != "localhost" && AddressBytes(listen).empty())
    return Fail("{} is no address to listen on", listen);
  // Only the presence of the port is checked here, not its value.
  if (!Has(inbound, "port")) return Fail("the port is missing");
  return {};
}

Result<void> loadSniffing(const json::object& sniffing) {
  // Texts takes a single string as well as an array; a missing member gives no kinds and passes.
  for (const std::string& kind : Texts(sniffing, "destOverride"))
    if (!IsOneOf(kind, {"http", "tls", "https", "ssl", "quic", "fakedns", "fakedns+others"}))
      return Fail("{} can't be sniffed", Quoted(kind));
  return {};
}

Result<void> loadVless(const json::object& settings) {
  for (const json::object* client : Objects(settings, "clients")) {
    TRY(CheckId(FindText(*client, "id")));
    const std::string_view flow = FindText(*client, "flow");
    if (!flow.empty() && flow != "xtls-rprx-vision") return Fail("unknown flow {}", Quoted(flow));
    // Any text is refused here, even "none".
    if (!FindText(*client, "encryption").empty()) return Fail("a client of an inbound has no \"encryption\"");
  }
  const std::string_view decryption = FindText(settings, "decryption");
  // Returns before the check of "fallbacks", which are thus accepted only with "none". A missing
  // "decryption" fails at the next line.
  if (decryption == "none") return {};
  if (!decryption.starts_with("mlkem768x25519plus.")) return Fail("\"decryption\" must be \"none\" or a key");
  if (Has(settings, "fallbacks")) return Fail("\"fallbacks\" don't go with \"decryption\"");
  return {};
}

Result<void> loadShadowsocks(const json::object& settings) {
  const std::string_view method = FindText(settings, "method");
  const auto clients = Objects(settings, "clients");
  // Returns before the password and cipher checks below, which are for the plain methods. The keys
  // of 2022 are checked in CreateInbound.
  if (Is2022(method)) {
    if (!clients.empty() && !method.contains("aes")) return Fail("{} serves only a single user", method);
    for (const json::object* client : clients)
      if (!FindText(*client, "method").empty()) return Fail("a client of Shadowsocks 2022 has no method");
    return {};
  }
  // Without "clients" the settings themselves describe the single user. With it, each client needs
  // its own password and method, and an empty array leaves nothing to check.
  for (const json::object* user : Has(settings, "clients") ? clients : std::vector{&settings}) {
    if (FindText(*user, "password").empty()) return Fail("a password of Shadowsocks is empty");
    TRY(CheckCipher(FindText(*user, "method")));
  }
  return {};
}

Result<void> loadSettings(const std::string& protocol, const json::object& settings) {
  // Objects yields nothing for a member that is no array, so without this check a mistyped
  // "clients" would pass as having no users.
  TRY(CheckKinds(settings, json::kind::array, {"clients", "accounts", "fallbacks"}));
  for (const json::object* client : Objects(settings, "clients")) {
    TRY(CheckKinds(*client, json::kind::string, {"email"}));
    if (protocol == "vmess") TRY(CheckId(FindText(*client, "id")));
    if (protocol == "trojan" && !FindText(*client, "flow").empty()) return Fail("Trojan has no flow");
  }
  // Expects the protocol in lower case, which LoadInbound sees to.
  if (protocol == "vless") return loadVless(settings);
  if (protocol == "shadowsocks") return loadShadowsocks(settings);
  if (protocol == "wireguard") return LoadWireGuard(settings);
  if (IsOneOf(protocol,
              {"vmess", "trojan", "hysteria", "socks", "mixed", "http", "tun", "tunnel", "dokodemo-door"}))
    return {};
  return Fail("unknown config id: {}", protocol);
}

Result<void> createWireGuard(const json::object& settings) {
  // LoadWireGuard accepts a key of any length, so a secret key of 16 bytes loads and fails only
  // here.
  const std::size_t length = TRY(WireGuardKey(FindText(settings, "secretKey"))).size();
  if (length != 32) return FailAs(Panic, "panic: runtime error: a secret key of {} bytes", length);
  for (const json::object* peer : Objects(settings, "peers")) {
    // A missing or undecodable key counts as 0 bytes, so the public key is required here, although
    // LoadWireGuard lets it be absent.
    if (WireGuardKey(FindText(*peer, "publicKey")).value_or("").size() != 32)
      return Fail("proxy/wireguard: a public key must have 32 bytes");
    for (const std::string& range : Texts(*peer, "allowedIPs"))
      if (!range.contains('/') || !IsRange(range)) return Fail("{} is no IP prefix", Quoted(range));
  }
  return {};
}

}  // namespace

Result<void> LoadInbound(const json::object& inbound) {
  TRY(CheckKinds(inbound, json::kind::string, {"tag", "protocol", "listen"}));
  // Checked before Member reads them, because Member returns an empty object where it finds none.
  TRY(CheckKinds(inbound, json::kind::object, {"settings", "streamSettings", "sniffing"}));
  TRY(loadAddress(inbound));
  TRY(LoadStream(Member(inbound, "streamSettings")));
  TRY(loadSniffing(Member(inbound, "sniffing")));
  return loadSettings(LowerAscii(FindText(inbound, "protocol")), Member(inbound, "settings"));
}

Result<void> CreateInbound(const json::object& inbound) {
  const std::string_view protocol = FindText(inbound, "protocol");
  const json::object& settings = Member(inbound, "settings");
  if (protocol == "wireguard") return createWireGuard(settings);
  if (protocol == "hysteria" && FindText(Member(inbound, "streamSettings"), "network") != "hysteria")
    return Fail("proxy/hysteria: the transport must be \"hysteria\"");

  const std::string_view method = FindText(settings, "method");
  const bool hasKeys = protocol == "shadowsocks" && Is2022(method);
  // With Shadowsocks 2022 both the password of the inbound and that of each client must be long
  // enough for the method.
  if (hasKeys) TRY(Check2022Key(method, FindText(settings, "password")));
  std::set<std::string> users;
  for (const json::object* client : ClientsOf(inbound)) {
    if (hasKeys) TRY(Check2022Key(method, FindText(*client, "password")));
    const std::string_view email = FindText(*client, "email");
    // The insertion comes last, so only named users of protocols that ignore case are compared:
    // "A@x" and "a@x" collide in VLESS. Users without an email may repeat.
    if (IgnoresCase(protocol) && !email.empty() && !users.insert(UserKey(protocol, email)).second)
      return Fail("proxy/{}: User {} already exists.", protocol, email);
  }
  return {};
}

}  // namespace standin
