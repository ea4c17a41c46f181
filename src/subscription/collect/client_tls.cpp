#include "subscription/collect/client_tls.h"

#include "model/protocols/tuic.h"
#include "model/stream/client_values.h"
#include "subscription/collect/account.h"

namespace subscription {
namespace {

// These bring TLS with them, whatever the stream settings say.
bool runsOverQuic(std::string_view protocol) {
  return protocol == "hysteria" || protocol == "tuic" || protocol == "masque";
}

ClientTls tuicTls(const InboundView& inbound) {
  const TuicServerSettings server = TuicServerOf(inbound.Settings).value_or(TuicServerSettings());
  ClientTls tls{.Security = "tls", .Alpn = server.ALPN};
  if (!server.SNI.empty()) tls.ServerName = server.SNI;
  if (!inbound.CertificatePin.empty()) tls.Pins = {inbound.CertificatePin};
  return tls;
}

void replace(auto& value, const auto& by) {
  if (!by.empty()) value = by;
}

}  // namespace

ClientTls TlsOf(const Entry& entry, RealityNames names) {
  const InboundView& inbound = *entry.Inbound;
  const std::string& protocol = inbound.Row.Protocol;
  if (protocol == "tuic") return tuicTls(inbound);
  ClientTls tls = TlsOfInbound(runsOverQuic(protocol) ? "tls" : inbound.Security, inbound.Stream, names);
  if (tls.Security == "reality") tls.SpiderX = DeriveSpiderX(tls.SpiderX, SubKey(entry.Client));
  return tls;
}

ClientTls TlsAt(const Entry& entry, const Endpoint& endpoint, ClientTls own) {
  const std::string& forced = endpoint.ForceTls;
  const bool isQuic = runsOverQuic(entry.Inbound->Row.Protocol);
  const bool isForced = (forced == "tls" || forced == "none") && !isQuic;
  ClientTls tls = isForced && forced != own.Security ? ClientTls{.Security = forced} : std::move(own);

  // The elements of "externalProxy" say nothing about REALITY.
  const bool isTls = tls.Security == "tls";
  if (isTls || (tls.Security == "reality" && endpoint.From == Endpoint::Source::Host)) {
    replace(tls.ServerName, endpoint.Sni);
    replace(tls.Fingerprint, endpoint.Fingerprint);
  }
  if (isTls) {
    replace(tls.Alpn, endpoint.Alpn);
    replace(tls.CipherSuites, endpoint.CipherSuites);
    replace(tls.EchConfigList, endpoint.EchConfigList);
    // An endpoint that names its certificate doesn't have the inbound's, as behind a CDN.
    if (!endpoint.VerifyPeerCertByName.empty()) tls.Pins.clear();
    replace(tls.VerifyPeerCertByName, endpoint.VerifyPeerCertByName);
    replace(tls.Pins, PinsInHex(endpoint.PinnedPeerCertSha256));
    tls.AllowInsecure |= endpoint.AllowInsecure;
  }

  // A browser's fingerprint brings its own cipher suites. Only "unsafe" uses the given ones.
  if (!isQuic && !tls.CipherSuites.empty() && tls.Fingerprint.value_or("").empty())
    tls.Fingerprint = "unsafe";
  FitFingerprint(tls, !VlessFlow(entry, tls.Security).empty());
  return tls;
}

}  // namespace subscription
