#include "model/stream/client_tls.h"

#include "base/json/json_members.h"
#include "base/random.h"
#include "base/text/text.h"
#include "model/stream/client_values.h"

namespace {

std::optional<std::string> textIfAny(const json::value& settings, std::string_view key) {
  const json::value* member = FindMember(settings, key);
  return member ? std::optional(std::string(TextOf(member))) : std::nullopt;
}

// `ofClient` holds what the server itself doesn't need.
void readTls(const json::value& settings, const json::value& ofClient, ClientTls& tls) {
  tls.ServerName = textIfAny(settings, "serverName");
  tls.Alpn = TextsOf(At(settings, "alpn"));
  tls.CipherSuites = FindText(settings, "cipherSuites");
  tls.Fingerprint = textIfAny(ofClient, "fingerprint");
  tls.EchConfigList = FindText(ofClient, "echConfigList");
  tls.VerifyPeerCertByName = Trim(FindText(ofClient, "verifyPeerCertByName"));
  tls.Pins = PinsInHex(TextsOf(At(ofClient, "pinnedPeerCertSha256")));
}

void readReality(const json::value& ofClient, ClientTls& tls) {
  tls.Fingerprint = textIfAny(ofClient, "fingerprint");
  tls.PublicKey = FindText(ofClient, "publicKey");
  tls.SpiderX = FindText(ofClient, "spiderX");
  tls.Mldsa65Verify = FindText(ofClient, "mldsa65Verify");
}

std::optional<std::string> oneOf(const json::value& settings, std::string_view list, RealityNames names) {
  const auto all = Elements(settings, list);
  if (all.empty()) return std::nullopt;
  return std::string(TextOf(&all[names == RealityNames::Random ? RandomBelow(std::ssize(all)) : 0]));
}

}  // namespace

ClientTls TlsOfInbound(std::string_view security, const json::value& stream, RealityNames names) {
  ClientTls tls{.Security = std::string(security)};
  if (security == "tls") {
    const json::value& settings = At(stream, "tlsSettings");
    readTls(settings, At(settings, "settings"), tls);
    tls.NeedsTls13 = FindText(settings, "minVersion") == "1.3";
  } else if (security == "reality") {
    const json::value& settings = At(stream, "realitySettings");
    readReality(At(settings, "settings"), tls);
    tls.ServerName = oneOf(settings, "serverNames", names);
    tls.ShortId = oneOf(settings, "shortIds", names).value_or("");
  }
  return tls;
}

ClientTls TlsOfOutbound(const json::value& stream) {
  ClientTls tls{.Security = std::string(FindText(stream, "security"))};
  if (tls.Security == "tls") {
    const json::value& settings = At(stream, "tlsSettings");
    readTls(settings, settings, tls);
  } else if (tls.Security == "reality") {
    const json::value& settings = At(stream, "realitySettings");
    readReality(settings, tls);
    tls.ServerName = textIfAny(settings, "serverName");
    tls.ShortId = FindText(settings, "shortId");
  }
  return tls;
}

void FitFingerprint(ClientTls& tls, bool hasFlow) {
  const bool needsTls13 =
      tls.NeedsTls13 || hasFlow || tls.Security == "reality" || !tls.EchConfigList.empty();
  if (needsTls13 && tls.Fingerprint) tls.Fingerprint = Tls13Fingerprint(*tls.Fingerprint);
}
