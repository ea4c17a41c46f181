/*
 * Checks a "streamSettings" object the way the core's loader would. LoadStream checks the kinds of
 * the values and the transport's name, then the security settings, then each transport section
 * through a table of functions. Each check returns an empty Result or an error, and TRY passes the
 * first error up, so the order of the checks decides which message a configuration with several
 * mistakes gets.
 */
#include "standin_core/stream_checks.h"

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/text/text.h"

namespace standin {
namespace {

// The name is lowercased first, so "Chrome" passes. An empty name passes too, as does any that
// begins with "hello".
Result<void> checkFingerprint(const json::object& settings) {
  const std::string name = LowerAscii(FindText(settings, "fingerprint"));
  if (name.starts_with("hello") ||
      IsOneOf(name, {"", "chrome", "firefox", "safari", "ios", "android", "edge", "360", "qq", "random",
                     "randomized", "randomizednoalpn", "unsafe"}))
    return {};
  return Fail("unknown fingerprint {}", Quoted(name));
}

Result<void> loadCertificate(const json::object& certificate) {
  TRY(CheckKinds(certificate, json::kind::array, {"certificate", "key"}));
  // Either a file or inline content will do. The key isn't required here, though a key file that
  // is named must be readable.
  if (FindText(certificate, "certificateFile").empty() && Texts(certificate, "certificate").empty())
    return Fail("a certificate has neither file nor content");
  // The files are read just to prove that they can be; their content isn't examined.
  for (const char* key : {"certificateFile", "keyFile"})
    if (const std::string path(FindText(certificate, key)); !path.empty() && !ReadFile(path))
      return Fail("open {}: no such file or directory", path);
  return {};
}

Result<void> loadTls(const json::object& tls) {
  TRY(CheckKinds(tls, json::kind::string,
                 {"serverName", "fingerprint", "pinnedPeerCertSha256", "verifyPeerCertByName", "cipherSuites",
                  "echConfigList"}));
  TRY(CheckKinds(tls, json::kind::bool_, {"allowInsecure"}));
  for (const json::object* certificate : Objects(tls, "certificates")) TRY(loadCertificate(*certificate));
  // An explicit false is accepted; true is refused.
  if (Has(tls, "allowInsecure") && tls.at("allowInsecure") == true)
    return Fail("\"allowInsecure\" no longer exists");
  for (std::string pin : CommaList(FindText(tls, "pinnedPeerCertSha256"))) {
    // Pins may be written with colons, as in "AB:CD", which becomes "ABCD". The loop variable is a
    // copy, so the document keeps its text.
    std::erase(pin, ':');
    // A pin that can't be decoded counts as empty and fails the same test. A valid one has 64 hex
    // digits, which make 32 bytes.
    if (HexDecode(pin).value_or("").size() != 32) return Fail("the pin {} is no SHA-256 in hex", Quoted(pin));
  }
  return checkFingerprint(tls);
}

// Expects URL-safe Base64 without padding, in which 32 bytes take 43 characters. Text that can't
// be decoded counts as zero bytes and is refused.
Result<void> checkKey(const json::object& reality, std::string_view name, std::size_t bytes) {
  if (Base64Decode(FindText(reality, name), Base64::UrlUnpadded).value_or("").size() == bytes) return {};
  return Fail("REALITY: {} must have {} bytes", Quoted(name), bytes);
}

Result<void> checkShortId(std::string_view name, std::string_view id) {
  // Two hex digits make a byte, so 16 digits are the 8 bytes allowed.
  if (id.size() <= 16 && HexDecode(id)) return {};
  return Fail("REALITY: {} takes up to 8 bytes in hex, not {}", Quoted(name), id);
}

Result<void> loadRealityServer(const json::object& reality) {
  // "dest" is read if there is no "target".
  const char* key = Has(reality, "target") ? "target" : "dest";
  const std::string_view target = FindText(reality, key);
  // Accepts a port number, text with a colon such as "localhost:443", a path that begins with a
  // slash, or a name that begins with "@". A bare "localhost" is refused.
  if (Number(reality, key) == 0 && !target.contains(':') && !target.starts_with('/') &&
      !target.starts_with('@'))
    return Fail("REALITY: \"target\" must name a port");
  for (const char* list : {"serverNames", "shortIds"})
    if (Elements(reality, list).empty()) return Fail("REALITY: {} is empty", Quoted(list));
  TRY(checkKey(reality, "privateKey", 32));
  for (const std::string& id : Texts(reality, "shortIds")) TRY(checkShortId("shortIds", id));
  if (!FindText(reality, "mldsa65Seed").empty()) TRY(checkKey(reality, "mldsa65Seed", 32));
  return {};
}

Result<void> loadRealityClient(const json::object& reality) {
  TRY(checkFingerprint(reality));
  // checkFingerprint lets these two through, so they need a refusal of their own here.
  if (IsOneOf(FindText(reality, "fingerprint"), {"unsafe", "hellogolang"}))
    return Fail("REALITY: the fingerprint must be a browser's");
  // These lists belong to a server. Since the lack of a target is what led here, they suggest that
  // the target was forgotten.
  for (const char* list : {"serverNames", "shortIds"})
    if (!Elements(reality, list).empty()) return Fail("REALITY: {} needs a \"target\"", Quoted(list));
  // "password" takes precedence over "publicKey", and the error names whichever of them was
  // checked.
  TRY(checkKey(reality, FindText(reality, "password").empty() ? "publicKey" : "password", 32));
  TRY(checkShortId("shortId", FindText(reality, "shortId")));
  if (!FindText(reality, "mldsa65Verify").empty()) TRY(checkKey(reality, "mldsa65Verify", 1952));
  const std::string_view path = FindText(reality, "spiderX");
  if (!path.empty() && !path.starts_with('/')) return Fail("REALITY: \"spiderX\" must begin with a slash");
  return {};
}

// Settings are examined just for the security that is chosen: with "none", the content of
// "tlsSettings" isn't looked at.
Result<void> loadSecurity(const json::object& stream) {
  const std::string security = LowerAscii(FindText(stream, "security"));
  if (security.empty() || security == "none") return {};
  if (security == "tls") return loadTls(Member(stream, "tlsSettings"));
  if (security != "reality") return Fail("unknown security {}", Quoted(security));
  // The empty string stands for a stream that names no network.
  if (!IsOneOf(FindText(stream, "network"), {"", "tcp", "raw", "xhttp", "splithttp", "grpc"}))
    return Fail("REALITY does not run over {}", FindText(stream, "network"));
  const json::object& reality = Member(stream, "realitySettings");
  TRY(CheckKinds(reality, json::kind::array, {"serverNames", "shortIds"}));
  TRY(CheckKinds(reality, json::kind::string, {"serverName", "shortId", "fingerprint", "spiderX"}));
  // Servers and clients share one section; a "target" or "dest" marks a server.
  return Has(reality, "target") || Has(reality, "dest") ? loadRealityServer(reality)
                                                        : loadRealityClient(reality);
}

Result<void> loadTcp(const json::object& tcp) {
  if (!Has(tcp, "header")) return {};
  const json::object& header = Member(tcp, "header");
  const std::string_view type = FindText(header, "type");
  // A header must state its type, since the empty string isn't among the accepted ones.
  if (!IsOneOf(type, {"none", "http"})) return Fail("unknown config id: {}", type);
  for (const char* side : {"request", "response"})
    for (const auto& [name, value] : Member(Member(header, side), "headers"))
      if (type == "http" && value.is_null()) return Fail("the header {} has no value", Quoted(name));
  return {};
}

// For the transports on top of HTTP, whose headers have one value each.
Result<void> loadHttp(const json::object& settings) {
  TRY(CheckKinds(settings, json::kind::string, {"host", "path", "mode"}));
  TRY(CheckKinds(settings, json::kind::object, {"headers"}));
  // The header names aren't known beforehand, so each key found is passed to CheckKinds, which
  // refuses a list of values.
  for (const auto& header : Member(settings, "headers"))
    TRY(CheckKinds(Member(settings, "headers"), json::kind::string, {header.key()}));
  return {};
}

Result<void> loadHttpWithoutHost(const json::object& settings) {
  for (const auto& header : Member(settings, "headers"))
    if (IsOneOf(header.key(), {"host"})) return Fail("\"host\" does not belong among the headers");
  return loadHttp(settings);
}

Result<void> loadXhttp(const json::object& xhttp) {
  const std::string_view mode = FindText(xhttp, "mode");
  if (!IsOneOf(mode, {"", "auto", "packet-up", "stream-up", "stream-one"}))
    return Fail("unknown mode {} of XHTTP", Quoted(mode));
  // If "extra" is there, its host, path and headers are checked in place of the outer ones. The
  // mode checked above is the outer one.
  return loadHttpWithoutHost(Has(xhttp, "extra") ? Member(xhttp, "extra") : xhttp);
}

Result<void> loadKcp(const json::object& kcp) {
  // contains makes the mere presence of "header" an error, even with the value null.
  if (kcp.contains("header") || Has(kcp, "seed")) return Fail("mKCP no longer has \"header\" and \"seed\"");
  return {};
}

Result<void> loadHysteria(const json::object& hysteria) {
  if (Number(hysteria, "version") != 2) return Fail("Hysteria must be of version 2");
  return {};
}

// TCP and UDP accept different masks: "fragment" passes under "tcp" but not under "udp", while
// "sudoku" passes under both.
Result<void> loadMasks(const json::object& masks) {
  for (const json::object* mask : Objects(masks, "tcp"))
    if (!IsOneOf(FindText(*mask, "type"), {"header-custom", "fragment", "sudoku", "xmc"}))
      return Fail("unknown config id: {}", FindText(*mask, "type"));
  for (const json::object* mask : Objects(masks, "udp"))
    if (!IsOneOf(FindText(*mask, "type"),
                 {"header-custom", "mkcp-legacy", "noise", "salamander", "sudoku", "xdns", "xicmp", "realm"}))
      return Fail("unknown config id: {}", FindText(*mask, "type"));
  return {};
}

// The core reads each of these, whichever transport is chosen.
constexpr std::pair<std::string_view, Result<void> (*)(const json::object&)> sections[] = {
    {"tcpSettings", loadTcp},     {"rawSettings", loadTcp},
    {"wsSettings", loadHttp},     {"httpupgradeSettings", loadHttpWithoutHost},
    {"xhttpSettings", loadXhttp}, {"splithttpSettings", loadXhttp},
    {"kcpSettings", loadKcp},     {"hysteriaSettings", loadHysteria},
    {"finalmask", loadMasks},
};

}  // namespace

// A stream without "network" is accepted, and its security and sections are still checked.
Result<void> LoadStream(const json::object& stream) {
  TRY(CheckKinds(stream, json::kind::string, {"network", "security"}));
  TRY(CheckKinds(stream, json::kind::object, {"tlsSettings", "realitySettings", "grpcSettings", "sockopt"}));
  const std::string_view network = FindText(stream, "network");
  if (Has(stream, "network") && !IsOneOf(network, {"tcp", "raw", "ws", "websocket", "grpc", "httpupgrade",
                                                   "kcp", "mkcp", "xhttp", "splithttp", "hysteria"}))
    return Fail("unknown transport protocol: {}", network);
  TRY(loadSecurity(stream));
  // The table's order decides which faulty section is reported: "tcpSettings" comes before
  // "kcpSettings". The kind is checked before the section's own function reads it as an object.
  for (const auto& [key, load] : sections) {
    TRY(CheckKinds(stream, json::kind::object, {key}));
    if (Has(stream, key)) TRY(load(Member(stream, key)));
  }
  return {};
}

}  // namespace standin
