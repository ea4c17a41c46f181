/*
 * Finds out which facts that apps rely on differ between two states of an inbound. appearanceOf
 * builds what a client without anything of his own would see, and the functions in `parts` each
 * read one aspect of it as a list of texts. ToldOf hashes these texts under the name of their
 * part, and DisagreementsAfter compares the results for the stored and the edited inbound.
 */
#include "subscription/links/agreement.h"

#include "base/encoding/hash.h"
#include "base/json/json_members.h"
#include "model/inbounds/settings.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/client_values.h"
#include "model/protocols/shadowsocks.h"
#include "subscription/collect/client_side.h"
#include "subscription/collect/reach.h"
#include "subscription/collect/shareable_stream.h"
#include "subscription/links/parameters.h"
#include "subscription/links/protocol_links.h"

namespace subscription {
namespace {

using Values = std::vector<std::string>;

// What an inbound is to a client who has nothing of his own there.
struct Appearance {
  Entry Seen;
  ClientTls Tls;
};

Appearance appearanceOf(const Inbound& inbound) {
  InboundView view{.Row = inbound, .Settings = SettingsWithoutClients(inbound.Settings.Text)};
  // Settings that are no object, like stream settings that don't parse, count as empty, so a
  // malformed inbound still gets an appearance.
  if (!view.Settings.is_object()) view.Settings = json::object();
  view.Stream = ShareableStream(ParseJsonObject(inbound.StreamSettings.Text).value_or(json::object()));
  view.Network = FindText(view.Stream, "network");
  if (view.Network == "raw") view.Network = "tcp";
  view.Security = FindText(view.Stream, "security");
  Appearance shown{.Seen = {.Inbound = std::make_shared<const InboundView>(std::move(view))}};
  // Works on the finished entry, so `Seen` must hold its inbound by now.
  shown.Tls = TlsOf(shown.Seen, RealityNames::First);
  return shown;
}

// Values that an app chooses for itself, or that the server takes as they come.
constexpr std::string_view ownChoices[] = {"authority", "mtu", "tti"};

// Apps know the port of the inbound or proxy in front of one that only this machine reaches.
Values portOf(const Appearance& shown) {
  const Inbound& inbound = shown.Seen.Inbound->Row;
  // Port 443 gives "443", but an internal inbound gives "" whatever its port, so moving that port
  // changes nothing here.
  return {ListenIsInternalOnly(inbound.Listen) ? "" : std::to_string(inbound.Port)};
}

Values transportOf(const Appearance& shown) {
  std::string text;
  // Joins the parameters into one text with a line for each, such as "path=/a", so a change of one
  // changes the whole part. A change of "mtu" alone leaves it equal.
  for (const auto& [name, value] : ShareNetworkParams(*shown.Seen.Inbound))
    if (!std::ranges::count(ownChoices, name)) text += fmt::format("{}={}\n", name, value);
  return {text};
}

Values securityOf(const Appearance& shown) {
  const std::string& security = shown.Tls.Security;
  // A missing security and an explicit "none" thus compare as equal.
  return {security.empty() ? "none" : security};
}

std::string keyOf(const Appearance& shown) {
  const json::value& settings = shown.Seen.Inbound->Settings;
  const std::string& protocol = shown.Seen.Inbound->Row.Protocol;
  const std::string_view method = FindText(settings, "method");
  if (protocol == "shadowsocks")  // only the 2022 methods have a key of the inbound's own
    return fmt::format("{} {}", method,
                       Shadowsocks2022KeyBytes(method) ? FindText(settings, "password") : "");
  // The private key stands for the public one that apps hold: if it changes, so does the other.
  if (protocol == "wireguard") return std::string(FindText(settings, "secretKey"));
  if (protocol == "amneziawg") return std::string(FindText(At(settings, "server"), "privateKey"));
  // Stays empty for protocols other than vless, which leaves the public key alone to be compared.
  const std::string encryption(protocol == "vless" ? VlessClientEncryption(settings) : "");
  return shown.Tls.PublicKey + encryption;
}

// Also returns the pins and keys with which an app checks the server, if it was told any.
Values keysOf(const Appearance& shown) {
  Values keys = shown.Tls.Pins;
  keys.insert(keys.end(), {shown.Tls.Mldsa65Verify, shown.Tls.EchConfigList});
  // The blanks go before the inbound's key is added, so that this last value stays even if it is
  // empty and the list always has one.
  std::erase(keys, "");
  keys.push_back(keyOf(shown));
  return keys;
}

Values disguiseOf(const Appearance& shown) {
  // Settings that can't be read and settings without a server both end up as "".
  const auto server = AmneziaWGServerOf(shown.Seen.Inbound->Settings).value_or(std::nullopt);
  return {server ? CommonDisguise(*server) : ""};
}

Values listOf(const Appearance& shown, std::string_view name) {
  Values values;
  // Gives each element a value of its own, unlike transportOf, so that names and ids can be
  // compared one by one.
  for (const json::value& value : Elements(At(shown.Seen.Inbound->Stream, "realitySettings"), name))
    values.emplace_back(TextOf(&value));
  return values;
}

// The names become the keys of the result, and they are the ones that the header lists for
// callers.
constexpr std::pair<const char*, Values (*)(const Appearance&)> parts[] = {
    {"protocol", [](const Appearance& shown) { return Values{shown.Seen.Inbound->Row.Protocol}; }},
    {"port", portOf},
    {"transport", transportOf},
    {"security", securityOf},
    {"keys", keysOf},
    {"disguise", disguiseOf},
    {"alpn", [](const Appearance& shown) { return shown.Tls.Alpn; }},
    {"serverNames", [](const Appearance& shown) { return listOf(shown, "serverNames"); }},
    {"shortIds", [](const Appearance& shown) { return listOf(shown, "shortIds"); }},
};

}  // namespace

ToldParts ToldOf(const Inbound& inbound) {
  const Appearance shown = appearanceOf(inbound);
  ToldParts told;
  for (const auto& [name, valuesOf] : parts) {
    json::array hashes;
    // Only hashes go into the result, because keyOf may return a private key or a password. A part
    // without values still gets an entry, with an empty array.
    for (const std::string& value : valuesOf(shown)) hashes.emplace_back(Sha256Hex(value));
    told[name] = std::move(hashes);
  }
  return told;
}

std::vector<std::string> DisagreementsAfter(const Inbound& stored, const Inbound& edited) {
  return Disagreements(ToldOf(stored), ToldOf(edited));
}

}  // namespace subscription
