#include "subscription/xray/acceptable.h"

#include "base/json_members.h"
#include "base/text.h"
#include "model/stream/client_values.h"

namespace subscription {
namespace {

constexpr std::string_view removedNetworks[] = {"h2", "h3", "http", "quic"};
constexpr std::string_view realityNetworks[] = {"", "tcp", "raw", "xhttp", "splithttp", "grpc"};

// Behind a REALITY inbound, a fallback may have any transport.
bool isKnownToTheCore(const json::value& stream) {
  const std::string_view network = FindText(stream, "network");
  return !std::ranges::count(removedNetworks, network) &&
         (FindText(stream, "security") != "reality" || std::ranges::count(realityNetworks, network));
}

// The core refuses unencrypted VLESS to a public address, unless it is written in the older, nested form.
void nestUnencryptedVless(json::object& outbound) {
  const std::string_view security = FindText(At(outbound, "streamSettings"), "security");
  json::object* settings = FindObject(outbound, "settings");
  if (FindText(outbound, "protocol") != "vless" || security == "tls" || security == "reality" || !settings ||
      FindText(*settings, "encryption") != "none")
    return;
  json::object user = std::move(*settings);
  json::object server{{"address", At(user, "address")}, {"port", At(user, "port")}};
  user.erase("address");
  user.erase("port");
  server["users"] = json::array({std::move(user)});
  *settings = {{"vnext", json::array({std::move(server)})}};
}

// Names that begin with "hello" are single versions of browsers, of which each release of the core has more.
bool isBrowserLike(const std::string& fingerprint) {
  return fingerprint.empty() || IsCommonFingerprint(fingerprint) || fingerprint == "randomizednoalpn" ||
         (fingerprint.starts_with("hello") && fingerprint != "hellogolang");
}

void mendTls(json::object& tls) {
  const std::string fingerprint = LowerAscii(FindText(tls, "fingerprint"));
  if (!isBrowserLike(fingerprint) && fingerprint != "unsafe" && fingerprint != "hellogolang")
    tls.erase("fingerprint");
  tls.erase("allowInsecure");
  SetIfGiven(tls, "pinnedPeerCertSha256", JoinPinsInHex(TextsOf(At(tls, "pinnedPeerCertSha256"))));
}

void mendReality(json::object& reality) {
  if (!isBrowserLike(LowerAscii(FindText(reality, "fingerprint")))) reality["fingerprint"] = "chrome";
}

void useTls13(json::object& security) {
  SetIfGiven(security, "fingerprint", Tls13Fingerprint(FindText(security, "fingerprint")));
}

}  // namespace

std::optional<json::object> AcceptableOutbound(json::object outbound) {
  if (!isKnownToTheCore(At(outbound, "streamSettings"))) return std::nullopt;
  nestUnencryptedVless(outbound);
  const bool hasFlow = !FindText(At(outbound, "settings"), "flow").empty();

  // XHTTP's download stream has security settings of its own.
  VisitObjects(outbound, [&](std::string_view key, json::object& settings) {
    if (key == "tlsSettings") mendTls(settings);
    if (key == "realitySettings") mendReality(settings);
    const bool hasEch = !FindText(settings, "echConfigList").empty();
    if (key == "realitySettings" || (key == "tlsSettings" && (hasFlow || hasEch))) useTls13(settings);
  });
  return outbound;
}

}  // namespace subscription
