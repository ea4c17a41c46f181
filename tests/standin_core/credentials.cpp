/*
 * Decides which ids, ciphers and keys pass and how emails are compared. The functions keep no
 * state: a check returns an empty result or a failure that carries the message. Key lengths are
 * settled apart from decoding: WireGuardKey takes any length, so a caller that needs a certain one
 * must measure the bytes.
 */
#include "standin_core/credentials.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"

namespace standin {
namespace {

bool isUuid(std::string_view text) {
  if (text.size() < 32 || text.size() > 36) return false;
  // A dash is optional before each group. Each group has an even number of digits, so HexDecode
  // can take it alone.
  for (const std::size_t digits : {8, 4, 4, 4, 12}) {
    if (text.starts_with('-')) text.remove_prefix(1);
    if (text.size() < digits || !HexDecode(text.substr(0, digits))) return false;
    text.remove_prefix(digits);
  }
  return true;
}

}  // namespace

std::vector<const json::object*> ClientsOf(const json::object& inbound) {
  const bool hasPeers = FindText(inbound, "protocol") == "wireguard";
  return Objects(Member(inbound, "settings"), hasPeers ? "peers" : "clients");
}

bool IgnoresCase(std::string_view protocol) { return IsOneOf(protocol, {"vless", "vmess", "trojan"}); }

std::string UserKey(std::string_view protocol, std::string_view email) {
  return IgnoresCase(protocol) ? LowerAscii(email) : std::string(email);
}

Result<void> CheckId(std::string_view id) {
  // A text of 31 bytes always fails: it is too long for free text and too short for a UUID.
  if (isUuid(id) || (!id.empty() && id.size() <= 30)) return {};
  return Fail("the id {} is no UUID", Quoted(id));
}

bool Is2022(std::string_view method) {
  return IsOneOf(method,
                 {"2022-blake3-aes-128-gcm", "2022-blake3-aes-256-gcm", "2022-blake3-chacha20-poly1305"});
}

Result<void> CheckCipher(std::string_view method) {
  if (IsOneOf(method, {"aes-128-gcm", "aead_aes_128_gcm", "aes-256-gcm", "aead_aes_256_gcm",
                       "chacha20-poly1305", "chacha20-ietf-poly1305", "aead_chacha20_poly1305",
                       "xchacha20-poly1305", "xchacha20-ietf-poly1305", "aead_xchacha20_poly1305"}))
    return {};
  return Fail("unknown cipher {}", Quoted(method));
}

Result<void> Check2022Key(std::string_view method, std::string_view key) {
  // Expects a method that Is2022 accepts. A key that can't be decoded counts as 0 bytes; a longer
  // one passes.
  const std::size_t needed = method.contains("128") ? 16 : 32;
  if (Base64Decode(key).value_or("").size() >= needed) return {};
  return Fail("proxy/shadowsocks_2022: bad key, {} bytes in base64 are needed", needed);
}

Result<std::string> WireGuardKey(std::string_view text) {
  // Hex goes first because 64 hex digits are also valid base64, which would yield 48 bytes instead
  // of 32.
  if (const auto bytes = HexDecode(text); bytes && text.size() == 64) return bytes;
  if (const auto bytes = Base64DecodeAny(text); bytes && !text.empty()) return bytes;
  return Fail("a WireGuard key is neither hex nor base64");
}

Result<void> LoadWireGuard(const json::object& settings) {
  TRY(CheckKinds(settings, json::kind::array, {"peers", "address"}));
  TRY(WireGuardKey(FindText(settings, "secretKey")));
  for (const json::object* peer : Objects(settings, "peers")) {
    TRY(CheckKinds(*peer, json::kind::array, {"allowedIPs"}));
    TRY(CheckKinds(*peer, json::kind::int64, {"keepAlive"}));
    // These two may be missing, unlike the secret key above, since WireGuardKey refuses an empty
    // text.
    for (const char* name : {"publicKey", "preSharedKey"})
      if (const std::string_view key = FindText(*peer, name); !key.empty()) TRY(WireGuardKey(key));
  }
  return {};
}

}  // namespace standin
