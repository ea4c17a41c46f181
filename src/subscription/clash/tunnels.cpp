/*
 * Turns a client of a WireGuard or AmneziaWG inbound into a Clash proxy. Both builders get the
 * keys, addresses and keepalive from tunnelProxy, pass on its nullopt, and then add MTU and DNS
 * from the server's settings. AmneziaWG also gets a nested object of options, which is filled from
 * the tables of member pointers below.
 */
#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/client_values.h"
#include "net/address_guard.h"
#include "subscription/clash/proxies.h"

namespace subscription::clash {
namespace {

using Awg = Obfuscation31;

// Each row pairs a Clash key with the member that holds its value, so a further number needs only
// a row here. Zero counts as not given.
constexpr std::pair<const char*, std::int64_t Awg::*> numberOptions[] = {
    {"jc", &Awg::Jc}, {"jmin", &Awg::Jmin}, {"jmax", &Awg::Jmax}, {"s1", &Awg::S1},
    {"s2", &Awg::S2}, {"s3", &Awg::S3},     {"s4", &Awg::S4}};

constexpr std::pair<const char*, std::string Awg::*> packetOptions[] = {
    {"h1", &Awg::H1}, {"h2", &Awg::H2}, {"h3", &Awg::H3}, {"h4", &Awg::H4}, {"i1", &Awg::I1},
    {"i2", &Awg::I2}, {"i3", &Awg::I3}, {"i4", &Awg::I4}, {"i5", &Awg::I5}};

constexpr std::pair<const char*, std::string Awg::*> version3Options[] = {
    {"header-protection-key", &Awg::HeaderProtectionKey},
    {"content-padding-addition", &Awg::ContentPaddingAddition},
    {"rekey-after-time", &Awg::RekeyAfterTime},
    {"rekey-timeout", &Awg::RekeyTimeout},
    {"reject-after-time", &Awg::RejectAfterTime},
    {"keepalive-timeout", &Awg::KeepaliveTimeout},
    {"max-handshake-attempts", &Awg::MaxHandshakeAttempts}};

json::object obfuscationOptions(const Awg& server) {
  json::object options;
  for (const auto& [key, member] : version3Options) SetIfGiven(options, key, server.*member);
  if (server.RandomTrailers) options["random-trailers"] = true;
  if (server.DisableCookies) options["disable-cookies"] = true;
  // This must stay above the loops below. Until here the object holds only keys of version 3;
  // later, a server with nothing but "jc" would be marked as version 3 too.
  if (!options.empty()) options["version"] = 3;

  for (const auto& [key, member] : numberOptions)
    if (server.*member != 0) options[key] = server.*member;
  for (const auto& [key, member] : packetOptions) SetIfGiven(options, key, server.*member);
  return options;
}

// True for an empty list, so the caller checks for that itself.
bool allBareIPs(const std::vector<std::string>& texts) {
  return std::ranges::all_of(texts,
                             [](const std::string& text) { return net::Address::Parse(text).has_value(); });
}

Proxy tunnelProxy(const Client& client, std::string_view serverKey) {
  Proxy proxy = WireguardProxy({client.PrivateKey, serverKey, client.PreSharedKey}, client.AllowedIPs);
  // The test of the proxy comes first in importance: without it, a client whose keys or addresses
  // were refused would lead to writing through an empty optional.
  if (const auto seconds = KeepAliveForScalarExport(client); proxy && seconds)
    (*proxy)["persistent-keepalive"] = *seconds;
  return proxy;
}

}  // namespace

Proxy BuildWireguardProxy(const Entry& entry) {
  Proxy proxy = tunnelProxy(entry.Client, entry.Inbound->PublicKey);
  if (!proxy) return std::nullopt;
  const json::value& settings = entry.Inbound->Settings;
  if (const std::int64_t mtu = IntegerOf(At(settings, "mtu")); mtu > 0) (*proxy)["mtu"] = mtu;
  SetIfGiven(*proxy, "dns", CommaList(FindText(settings, "dns")));
  return proxy;
}

Proxy BuildAmneziaWGProxy(const Entry& entry) {
  // A failed read of the settings and settings without a server both become nullopt here, and so
  // no proxy.
  const std::optional<AmneziaWGServer> server =
      AmneziaWGServerOf(entry.Inbound->Settings).value_or(std::nullopt);
  Proxy proxy = server ? tunnelProxy(entry.Client, server->PublicKey) : std::nullopt;
  if (!proxy) return std::nullopt;
  (*proxy)["mtu"] = EffectiveMTU(server->MTU, server->S4);
  std::vector<std::string> resolvers = {server->PrimaryDNS, server->SecondaryDNS};
  std::erase(resolvers, "");
  SetIfGiven(*proxy, "dns", resolvers);
  // A single resolver that is not a plain address keeps this key out for all of them.
  if (!resolvers.empty() && allBareIPs(resolvers)) (*proxy)["remote-dns-resolve"] = true;
  SetIfGiven(*proxy, "amnezia-wg-option", obfuscationOptions(CanonicalForm(*server)));
  return proxy;
}

}  // namespace subscription::clash
