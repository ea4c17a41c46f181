#include "base/json/json_members.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "model/protocols.h"
#include "model/protocols/tuic.h"
#include "model/stream/client_values.h"
#include "net/address_guard.h"
#include "net/international_name.h"
#include "subscription/collect/client_side.h"

namespace subscription {
namespace {

ClientTls tuicTls(const InboundView& inbound) {
  const TuicServerSettings server = TuicServerOf(inbound.Settings).value_or(TuicServerSettings());
  ClientTls tls{.Security = "tls", .Alpn = server.ALPN};
  if (!server.SNI.empty()) tls.ServerName = server.SNI;
  return tls;
}

void replace(auto& value, const auto& by) {
  if (!by.empty()) value = by;
}

// Whether one of the pins stands for a certificate that the inbound has or had.
bool pinInbounds(const std::vector<std::string>& pins, const InboundView& inbound) {
  return std::ranges::any_of(inbound.Certificates, [&](const net::ServedCertificate& own) {
    return std::ranges::count(pins, own.Sha256) ||
           std::ranges::find_first_of(pins, own.Earlier) != pins.end();
  });
}

// Whether a connection's TLS ends at the inbound. What is HTTP may pass a CDN or a web server, which has a
// certificate of its own, anywhere but at the inbound's address. A pin tells otherwise.
bool endsAtInbound(const Entry& entry, const Endpoint& endpoint) {
  const InboundView& inbound = *entry.Inbound;
  const bool isSamePlace = EqualIgnoringCase(endpoint.Address, entry.Address) &&
                           endpoint.Port.value_or(inbound.Row.Port) == inbound.Row.Port;
  return endpoint.From == Endpoint::Source::Inbound || isSamePlace || !IsHttp(inbound.Network) ||
         ProtocolOf(inbound.Row.Protocol).RunsOverQuic ||
         pinInbounds(PinsInHex(endpoint.PinnedPeerCertSha256), inbound);
}

// Returns the certificate that the server shows to whoever asks for the name.
const net::ServedCertificate* certificateFor(const InboundView& inbound, std::string_view name) {
  const auto& all = inbound.Certificates;
  if (all.empty()) return nullptr;
  const auto fit = std::ranges::find_if(all, [&](const auto& one) { return one.IsFor(name); });
  return fit == all.end() ? &all.front() : &*fit;
}

// Returns a name for which the certificate is valid, or "".
std::string nameIn(const net::ServedCertificate& certificate) {
  for (const std::string& name : certificate.Names)
    if (!net::Address::Parse(name)) return name.starts_with("*.") ? "www" + name.substr(1) : name;
  return "";
}

// A stored pin of a certificate that the inbound has or had stands for the one that it shows now. Any other
// stays, as it may be an authority's.
std::vector<std::string> pinsNow(const net::ServedCertificate& shown, std::vector<std::string> pins) {
  const std::vector<std::string> own =
      shown.IsTrusted ? std::vector<std::string>() : std::vector{shown.Sha256};
  if (pins.empty()) return own;
  const bool hadOwn = std::erase_if(pins, [&](const std::string& pin) {
                        return pin == shown.Sha256 || std::ranges::count(shown.Earlier, pin);
                      }) > 0;
  if (hadOwn) pins.insert(pins.begin(), own.begin(), own.end());
  return pins;
}

// Fits what is told of the certificate to the one that the server shows.
void followCertificate(const InboundView& inbound, const std::string& address, ClientTls& tls) {
  std::string name = tls.ServerName.value_or("");
  if (net::Address::Parse(WithoutBrackets(name))) name.clear();  // an address is no server name
  const net::ServedCertificate* shown = certificateFor(inbound, name.empty() ? address : name);
  if (!shown) return;
  const bool checksName = !tls.AllowInsecure && tls.VerifyPeerCertByName.empty() && shown->IsTrusted;
  // Apps that are told an address ask for no name, which such a server refuses.
  const bool needsName = At(At(inbound.Stream, "tlsSettings"), "rejectUnknownSni") == true;
  const bool isFit = shown->IsFor(address) && !(needsName && net::Address::Parse(WithoutBrackets(address)));
  if (name.empty() && (needsName || checksName) && !isFit) tls.ServerName = nameIn(*shown);
  tls.Pins = pinsNow(*shown, std::move(tls.Pins));
  tls.IsSelfSigned = !shown->IsTrusted;
}

}  // namespace

ClientTls TlsOf(const Entry& entry, RealityNames names) {
  const InboundView& inbound = *entry.Inbound;
  const std::string& protocol = inbound.Row.Protocol;
  if (protocol == "tuic") return tuicTls(inbound);
  ClientTls tls =
      TlsOfInbound(ProtocolOf(protocol).RunsOverQuic ? "tls" : inbound.Security, inbound.Stream, names);
  if (tls.Security == "reality") tls.SpiderX = DeriveSpiderX(tls.SpiderX, SubKey(entry.Client));
  return tls;
}

ClientTls TlsAt(const Entry& entry, const Endpoint& endpoint, ClientTls own) {
  const std::string& forced = endpoint.ForceTls;
  const bool isQuic = ProtocolOf(entry.Inbound->Row.Protocol).RunsOverQuic;
  const bool isForced = (forced == "tls" || forced == "none") && !isQuic;
  const bool hasOwnTls = !isForced || forced == own.Security;
  ClientTls tls = hasOwnTls ? std::move(own) : ClientTls{.Security = forced};

  // The elements of "externalProxy" say nothing about REALITY.
  const bool isTls = tls.Security == "tls";
  if (isTls || (tls.Security == "reality" && endpoint.From == Endpoint::Source::Host)) {
    replace(tls.ServerName, endpoint.Sni);
    replace(tls.Fingerprint, endpoint.Fingerprint);
  }
  if (isTls) {
    replace(tls.Alpn, endpoint.Alpn);
    // WebSocket and HTTPUpgrade begin as a request of HTTP/1.1, which no other protocol leads to.
    if (!tls.Alpn.empty() && IsUpgrade(entry.Inbound->Network)) tls.Alpn = {"http/1.1"};
    replace(tls.CipherSuites, endpoint.CipherSuites);
    replace(tls.EchConfigList, endpoint.EchConfigList);
    // An endpoint that names its certificate doesn't have the inbound's.
    const bool hasInbounds =
        hasOwnTls && endpoint.VerifyPeerCertByName.empty() && endsAtInbound(entry, endpoint);
    if (!hasInbounds) tls.Pins.clear();
    replace(tls.VerifyPeerCertByName, endpoint.VerifyPeerCertByName);
    replace(tls.Pins, PinsInHex(endpoint.PinnedPeerCertSha256));
    tls.AllowInsecure |= endpoint.AllowInsecure;
    if (hasInbounds) followCertificate(*entry.Inbound, endpoint.Address, tls);
  }

  if (tls.ServerName) tls.ServerName = net::AsciiName(*tls.ServerName);

  // A browser's fingerprint brings its own cipher suites. Only "unsafe" uses the given ones.
  if (!isQuic && !tls.CipherSuites.empty() && tls.Fingerprint.value_or("").empty())
    tls.Fingerprint = "unsafe";
  FitFingerprint(tls, !VlessFlow(entry, tls.Security).empty());
  return tls;
}

}  // namespace subscription
