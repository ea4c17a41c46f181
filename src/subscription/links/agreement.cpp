#include "subscription/links/agreement.h"

#include "base/json/json_members.h"
#include "model/inbounds/settings.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/client_values.h"
#include "model/protocols/shadowsocks.h"
#include "subscription/collect/client_side.h"
#include "subscription/collect/shareable_stream.h"
#include "subscription/links/parameters.h"
#include "subscription/links/protocol_links.h"

namespace subscription {
namespace {

using Values = std::vector<std::string>;

struct Terms {
  Entry Seen;  // as by a client who has nothing of his own
  ClientTls Tls;
};

Terms termsOf(const Inbound& inbound) {
  InboundView view{.Row = inbound, .Settings = SettingsWithoutClients(inbound.Settings.Text)};
  if (!view.Settings.is_object()) view.Settings = json::object();
  view.Stream = ShareableStream(ParseJsonObject(inbound.StreamSettings.Text).value_or(json::object()));
  view.Network = FindText(view.Stream, "network");
  if (view.Network == "raw") view.Network = "tcp";
  view.Security = FindText(view.Stream, "security");
  Terms terms{.Seen = {.Inbound = std::make_shared<const InboundView>(std::move(view))}};
  terms.Tls = TlsOf(terms.Seen, RealityNames::First);
  return terms;
}

// Values that an app chooses for itself, or that the server takes as they come.
constexpr std::string_view ownChoices[] = {"authority", "mtu", "tti"};

Values transportOf(const Terms& terms) {
  std::string text;
  for (const auto& [name, value] : ShareNetworkParams(*terms.Seen.Inbound))
    if (!std::ranges::count(ownChoices, name)) text += fmt::format("{}={}\n", name, value);
  return {text};
}

Values securityOf(const Terms& terms) {
  const std::string& security = terms.Tls.Security;
  return {security.empty() ? "none" : security};
}

Values keysOf(const Terms& terms) {
  const json::value& settings = terms.Seen.Inbound->Settings;
  const std::string& protocol = terms.Seen.Inbound->Row.Protocol;
  const std::string_view method = FindText(settings, "method");
  if (protocol == "shadowsocks")  // only the 2022 methods have a key of the inbound's own
    return {
        fmt::format("{} {}", method, Shadowsocks2022KeyBytes(method) ? FindText(settings, "password") : "")};
  if (protocol == "wireguard") return {std::string(FindText(settings, "secretKey"))};
  if (protocol == "amneziawg") return {std::string(FindText(At(settings, "server"), "privateKey"))};
  const std::string encryption(protocol == "vless" ? VlessClientEncryption(settings) : "");
  return {terms.Tls.PublicKey + encryption};
}

// Returns the pins and keys with which an app checks the server, if it was told any.
Values proofsOf(const Terms& terms) {
  Values proofs = terms.Tls.Pins;
  proofs.insert(proofs.end(), {terms.Tls.Mldsa65Verify, terms.Tls.EchConfigList});
  std::erase(proofs, "");
  return proofs;
}

Values disguiseOf(const Terms& terms) {
  const auto server = AmneziaWGServerOf(terms.Seen.Inbound->Settings).value_or(std::nullopt);
  return {server ? CommonDisguise(*server) : ""};
}

Values listOf(const Terms& terms, std::string_view name) {
  Values values;
  for (const json::value& value : Elements(At(terms.Seen.Inbound->Stream, "realitySettings"), name))
    values.emplace_back(TextOf(&value));
  return values;
}

struct Part {
  const char* Name;
  Values (*Of)(const Terms&);
  enum { AllStay, OneStays } Enough = AllStay;  // an app may have been told any of the values, or all
};

constexpr Part parts[] = {
    {"protocol", [](const Terms& terms) { return Values{terms.Seen.Inbound->Row.Protocol}; }},
    {"port", [](const Terms& terms) { return Values{std::to_string(terms.Seen.Inbound->Row.Port)}; }},
    {"transport", transportOf},
    {"security", securityOf},
    {"keys", keysOf},
    {"keys", proofsOf},
    {"disguise", disguiseOf},
    {"alpn", [](const Terms& terms) { return terms.Tls.Alpn; }, Part::OneStays},
    {"serverNames", [](const Terms& terms) { return listOf(terms, "serverNames"); }},
    {"shortIds", [](const Terms& terms) { return listOf(terms, "shortIds"); }},
};

}  // namespace

std::vector<std::string> DisagreementsAfter(const Inbound& stored, const Inbound& edited) {
  const Terms before = termsOf(stored), after = termsOf(edited);
  std::vector<std::string> found;
  for (const Part& part : parts) {
    const Values told = part.Of(before), now = part.Of(after);
    const auto stays = [&](const std::string& value) { return std::ranges::count(now, value) > 0; };
    const bool agrees = told.empty() || (part.Enough == Part::AllStay ? std::ranges::all_of(told, stays)
                                                                      : std::ranges::any_of(told, stays));
    if (!agrees && (found.empty() || found.back() != part.Name)) found.emplace_back(part.Name);
  }
  return found;
}

}  // namespace subscription
