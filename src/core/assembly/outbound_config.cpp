#include "core/assembly/outbound_config.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/config/canonical.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "model/stream/rules.h"

namespace core {
namespace {

constexpr std::string_view removedNetworks[] = {"h2", "h3", "http", "quic"};
constexpr std::int64_t shortestHop = 5;  // seconds

// The core refuses unencrypted VLESS and Trojan to a public address, unless they are written in the older,
// nested form. Only the newer one takes "reverse".
void nestUnencrypted(json::object& outbound) {
  const std::string security = LowerAscii(FindText(At(outbound, "streamSettings"), "security"));
  json::object* settings = FindObject(outbound, "settings");
  if (security == "tls" || security == "reality" || !settings || !settings->contains("address") ||
      settings->contains("reverse"))
    return;
  const std::string protocol = LowerAscii(FindText(outbound, "protocol"));
  if (protocol == "trojan") {
    json::object server = std::move(*settings);
    *settings = {{"servers", json::array({std::move(server)})}};
  }
  if (protocol != "vless" || FindText(*settings, "encryption") != "none") return;
  json::object user = std::move(*settings);
  json::object server{{"address", At(user, "address")}, {"port", At(user, "port")}};
  user.erase("address");
  user.erase("port");
  server["users"] = json::array({std::move(user)});
  *settings = {{"vnext", json::array({std::move(server)})}};
}

// The core knows two protocols by a second name, which nothing else in the panel does.
void nameProtocol(json::object& outbound) {
  const std::string_view protocol = FindText(outbound, "protocol");
  if (EqualIgnoringCase(protocol, "direct")) outbound["protocol"] = "freedom";
  else if (EqualIgnoringCase(protocol, "block")) outbound["protocol"] = "blackhole";
}

void mendTunnel(json::object& settings) {
  // As root, the core would make a network device of its own and switch off the machine's reverse path
  // filter for good, even when it only tests a configuration.
  UnifyKey(settings, "noKernelTun");
  settings["noKernelTun"] = true;
  // By default the core takes any address of the server, and most machines have no IPv6.
  if (FindText(settings, "domainStrategy").empty()) settings["domainStrategy"] = "ForceIPv4v6";
}

// Names that begin with "hello" are single versions of browsers, of which each release of the core has more.
bool isBrowserLike(const std::string& fingerprint) {
  return fingerprint.empty() || FindFingerprint(fingerprint) ||
         (fingerprint.starts_with("hello") && fingerprint != "hellogolang");
}

void mendTls(json::object& tls) {
  const std::string fingerprint = LowerAscii(FindText(tls, "fingerprint"));
  if (!isBrowserLike(fingerprint) && fingerprint != "unsafe" && fingerprint != "hellogolang")
    tls.erase("fingerprint");
  tls.erase("allowInsecure");
  SetIfGiven(tls, "pinnedPeerCertSha256", Join(PinsInHex(TextsOf(At(tls, "pinnedPeerCertSha256"))), ","));
}

void mendReality(json::object& reality) {
  if (!isBrowserLike(LowerAscii(FindText(reality, "fingerprint")))) reality["fingerprint"] = "chrome";
}

void useTls13(json::object& security) {
  SetIfGiven(security, "fingerprint", Tls13Fingerprint(FindText(security, "fingerprint")));
}

// The core refuses to change ports more often than every 5 s.
void slowDownHops(json::value& masks) {
  json::object* parameters = FindObject(masks, "quicParams");
  json::object* hop = parameters ? FindObject(*parameters, "udpHop") : nullptr;
  json::value* interval = hop ? hop->if_contains("interval") : nullptr;
  if (!interval) return;
  std::vector<std::int64_t> seconds;
  for (const std::string& text :
       Split(interval->is_string() ? TextOf(interval) : CompactJson(*interval), '-'))
    seconds.push_back(ParseInteger(Trim(text)).value_or(0));
  const auto isTooShort = [](std::int64_t count) { return count > 0 && count < shortestHop; };
  if (std::ranges::none_of(seconds, isTooShort)) return;
  *interval =
      fmt::format("{}-{}", std::max(seconds.front(), shortestHop), std::max(seconds.back(), shortestHop));
}

void mendMasks(json::object& stream) {
  json::value* masks = stream.if_contains("finalmask");
  if (!masks) return;
  UpgradeLegacyXdns(*masks);
  DowngradeUDPHop(*masks);
  slowDownHops(*masks);
}

}  // namespace

json::object OutboundForCore(json::object outbound) {
  for (const std::string_view key : {"protocol", "settings", "streamSettings"}) UnifyKey(outbound, key);
  DropKeyLogs(outbound);
  if (json::object* stream = FindObject(outbound, "streamSettings")) {
    LiftXhttpSessionIDKeys(*stream);
    KeepUpgradesToHttp1(*stream);
    if (json::object* upgrade = FindObject(*stream, "httpupgradeSettings"))
      SetIfGiven(*upgrade, "path", WithoutEarlyData(FindText(*upgrade, "path")));
    mendMasks(*stream);
  }
  nameProtocol(outbound);
  nestUnencrypted(outbound);
  if (EqualIgnoringCase(FindText(outbound, "protocol"), "wireguard"))
    mendTunnel(EnsureObject(outbound, "settings"));

  const bool hasFlow = !TextOf(SearchKey(outbound.if_contains("settings"), "flow")).empty();
  // XHTTP's download stream has security settings of its own.
  VisitObjects(outbound, [&](std::string_view key, json::object& settings) {
    if (key == "tlsSettings") mendTls(settings);
    if (key == "realitySettings") mendReality(settings);
    const bool hasEch = !FindText(settings, "echConfigList").empty();
    if (key == "realitySettings" || (key == "tlsSettings" && (hasFlow || hasEch))) useTls13(settings);
  });
  return outbound;
}

json::value OutboundForCore(json::value outbound) {
  if (!outbound.is_object()) return outbound;
  return OutboundForCore(std::move(outbound.get_object()));
}

// Behind a REALITY inbound, a fallback may have any transport.
bool HasKnownTransport(const json::object& outbound) {
  const json::value& stream = At(outbound, "streamSettings");
  const std::string_view network = FindText(stream, "network");
  return !std::ranges::count(removedNetworks, network) &&
         CarriesTransport(FindText(stream, "security"), network);
}

}  // namespace core
