/*
 * Writes the TLS and REALITY keys of a Clash proxy from a ClientTls. ApplySecurity reads the
 * proxy's "type" and "cipher", so both must be there first; it sets "tls" and then takes the TLS
 * or the REALITY branch. ApplyQuicTls shares only the certificate keys with the TLS branch. After
 * a false the proxy may already hold some of the keys, so the caller has to drop it.
 */
#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "model/protocols/client_values.h"
#include "model/stream/client_values.h"
#include "subscription/clash/stream.h"

namespace subscription::clash {
namespace {

constexpr std::size_t pinBytes = 32;
constexpr std::size_t realityKeyBytes = 32;
// Counts hex digits, not bytes: 16 digits are 8 bytes.
constexpr std::size_t longestShortId = 16;

void putServerName(json::object& proxy, std::string_view name) {
  SetIfGiven(proxy, "servername", name);
  if (FindText(proxy, "type") == "trojan") SetIfGiven(proxy, "sni", name);
}

void applyCertificate(json::object& proxy, const ClientTls& tls) {
  SetIfGiven(proxy, "alpn", tls.Alpn);
  // Where there is a fingerprint, mihomo checks that all the same, except over gRPC. Older apps don't know
  // it.
  if (tls.AllowInsecure || tls.IsSelfSigned) proxy["skip-cert-verify"] = true;
  SetIfGiven(proxy, "fingerprint", MihomoCertFingerprint(tls.Pins));
}

void applyTls(json::object& proxy, const ClientTls& tls) {
  putServerName(proxy, tls.ServerName.value_or(""));
  applyCertificate(proxy, tls);
  SetIfGiven(proxy, "pin-sha256", tls.Pins);
  // With a fingerprint that it doesn't know, mihomo speaks WebSocket without TLS.
  if (const std::string fingerprint = tls.Fingerprint.value_or(""); IsCommonFingerprint(fingerprint))
    proxy["client-fingerprint"] = fingerprint;
}

bool applyReality(json::object& proxy, const ClientTls& tls) {
  // Decoding checks the key's length, and encoding it again below gives one spelling whatever
  // base64 the key came in: 32 bytes become 43 characters without padding.
  const auto key = Base64DecodeAny(tls.PublicKey);
  if (!key || key->size() != realityKeyBytes || tls.ShortId.size() > longestShortId ||
      !HexDecode(tls.ShortId))
    return false;
  json::object options{{"public-key", Base64Encode(*key, Base64::UrlUnpadded)},
                       {"support-x25519mlkem768", true}};
  SetIfGiven(options, "short-id", tls.ShortId);
  proxy["reality-opts"] = std::move(options);
  putServerName(proxy, tls.ServerName.value_or(""));
  // With any other fingerprint, mihomo fails to connect.
  const std::string fingerprint = tls.Fingerprint.value_or("");
  proxy["client-fingerprint"] = IsCommonFingerprint(fingerprint) ? fingerprint : "chrome";
  return true;
}

}  // namespace

// Whatever a proxy says, mihomo speaks Trojan only with TLS, and Shadowsocks only without.
bool ApplySecurity(json::object& proxy, const ClientTls& tls) {
  const std::string& security = tls.Security;
  const bool encrypted = !security.empty() && security != "none";
  const std::string_view type = FindText(proxy, "type");
  // One comparison covers both rules: "ss" with "reality" fails here, as does "trojan" with
  // "none", before any key is written.
  if (type == (encrypted ? "ss" : "trojan")) return false;
  if (type == "vmess") proxy["cipher"] = VmessCipher(std::string(FindText(proxy, "cipher")), security);
  proxy["tls"] = encrypted;
  if (security == "reality") return applyReality(proxy, tls);
  if (security == "tls") applyTls(proxy, tls);
  // An unknown security counts as encrypted but has no branch above, so it ends here with false.
  return security == "tls" || !encrypted;
}

void ApplyQuicTls(json::object& proxy, const ClientTls& tls) {
  SetIfGiven(proxy, "sni", tls.ServerName.value_or(""));
  applyCertificate(proxy, tls);
}

std::string MihomoCertFingerprint(const std::vector<std::string>& pins) {
  for (const std::string& pin : pins) {
    const auto bytes = HexDecode(pin);
    if (!bytes || bytes->size() != pinBytes) continue;
    std::string pairs;
    // The loop variable is unsigned so that bytes from 0x80 up don't turn negative. Bytes 0xab and
    // 0x01 become "AB:01".
    for (const unsigned char byte : *bytes) pairs += fmt::format("{}{:02X}", pairs.empty() ? "" : ":", byte);
    return pairs;
  }
  return "";
}

}  // namespace subscription::clash
