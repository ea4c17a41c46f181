#include "model/protocols/readable.h"

#include "base/encoding/uuid.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "model/stream/rules.h"

namespace {

constexpr std::size_t longestTextId = 30;  // the core derives a UUID from such a text

// Returns the 32 digits in lower case. As in the core, any of the hyphens may be missing.
std::optional<std::string> uuidDigits(std::string_view id) {
  if (id.size() < 32 || id.size() > 36) return std::nullopt;
  std::string digits;
  digits.reserve(32);
  for (const std::size_t group : {8, 4, 4, 4, 12}) {
    if (id.starts_with('-')) id.remove_prefix(1);
    if (id.size() < group) return std::nullopt;
    digits.append(id.substr(0, group));
    id.remove_prefix(group);
  }
  for (char& digit : digits) {
    if (digit >= 'A' && digit <= 'F') digit += 'a' - 'A';
    if ((digit < '0' || digit > '9') && (digit < 'a' || digit > 'f')) return std::nullopt;
  }
  return digits;
}

// VLESS ignores the third group of a UUID, which apps may set to choose a route.
std::string canonicalId(std::string_view protocol, std::string_view id) {
  if (protocol == "tuic") return ParseUuid(id).value_or(std::string(id));
  std::optional<std::string> digits = uuidDigits(id);
  if (!digits) return std::string(id);
  if (protocol == "vless") digits->replace(12, 4, "0000");
  return *std::move(digits);
}

std::string canonicalForm(std::string_view protocol, const Identity& toldApartBy, std::string_view identity) {
  if (toldApartBy.Key == "id") return canonicalId(protocol, identity);
  if (toldApartBy.Key == "publicKey") return KeyToHex(identity).value_or(std::string(identity));
  if (toldApartBy.Key == "secret") return LowerAscii(identity);
  return std::string(identity);
}

struct Values {
  std::string_view Id;
  std::string_view Flow;
  std::string_view PublicKey;
  std::string_view PreSharedKey;
};

Result<void> checkId(std::string_view id) {
  if (id.size() <= longestTextId || uuidDigits(id)) return {};
  return FailAt({"id", "format"}, "client id is neither a UUID nor a text of 1 to {} bytes", longestTextId);
}

Result<void> checkFlow(std::string_view flow) {
  if (flow.empty() || CoreFlow(flow) == "xtls-rprx-vision") return {};
  return FailAt({"flow", "unknown"}, "client flow {} is unknown", Quoted(flow));
}

Result<void> checkKey(std::string_view name, std::string_view key) {
  if (key.empty() || (!key.ends_with("==") && KeyToHex(key))) return {};
  return FailAt({std::string(name), "format"}, "client {} is not a WireGuard key of 32 bytes", name);
}

Result<void> checkValues(std::string_view protocol, const Values& values) {
  const bool isUnattached = protocol.empty();
  // TUIC takes more spellings of a UUID than the core does.
  if (protocol == "vless" || protocol == "vmess" || (isUnattached && !ParseUuid(values.Id)))
    TRY(checkId(values.Id));
  if (isUnattached || protocol == "vless") TRY(checkFlow(values.Flow));
  if (!isUnattached && protocol != "wireguard" && protocol != "amneziawg") return {};
  TRY(checkKey("publicKey", values.PublicKey));
  return checkKey("preSharedKey", values.PreSharedKey);
}

tl::unexpected<Error> identityInUse(const Identity& toldApartBy, std::string_view holder) {
  return FailAt({std::string(toldApartBy.Key), "taken", std::string(holder)},
                "client {} already in use by {}", toldApartBy.Key, Quoted(holder));
}

// Passes once over the entries, which may be many more than the clients.
Result<void> checkIdentitiesFree(std::string_view protocol, const SettingsDocument& settings,
                                 std::span<const Client> clients) {
  const Identity* toldApartBy = ToldApartBy(protocol);
  if (!toldApartBy) return {};
  std::unordered_map<std::string, std::string_view> wanted;
  for (const Client& client : clients) {
    const std::string& identity = client.*toldApartBy->Value;
    if (identity.empty()) continue;
    const auto [first, isFirst] =
        wanted.try_emplace(canonicalForm(protocol, *toldApartBy, identity), client.Email);
    if (!isFirst) return identityInUse(*toldApartBy, first->second);
  }
  for (const json::value& entry : settings.Entries()) {
    const std::string_view identity = FindText(entry, toldApartBy->Key);
    const auto rival = wanted.find(canonicalForm(protocol, *toldApartBy, identity));
    if (rival != wanted.end() && rival->second != EmailOf(entry))
      return identityInUse(*toldApartBy, EmailOf(entry));
  }
  return {};
}

}  // namespace

Result<void> CheckReadable(std::string_view protocol, const Client& client, const Client& before) {
  const auto changed = [&](std::string Client::*member) {
    return client.*member == before.*member ? std::string_view() : client.*member;
  };
  return checkValues(protocol, {changed(&Client::ID), changed(&Client::Flow), changed(&Client::PublicKey),
                                changed(&Client::PreSharedKey)});
}

Result<void> CheckReadable(std::string_view protocol, const json::object& entry) {
  return checkValues(protocol, {FindText(entry, "id"), FindText(entry, "flow"), FindText(entry, "publicKey"),
                                FindText(entry, "preSharedKey")});
}

IdentityHolders::IdentityHolders(std::string_view protocol)
    : protocol_(protocol), toldApartBy_(ToldApartBy(protocol)) {}

Result<void> IdentityHolders::Claim(std::string_view identity, std::string_view email) {
  if (identity.empty() || !toldApartBy_) return {};
  const std::string& holder =
      emails_.try_emplace(canonicalForm(protocol_, *toldApartBy_, identity), email).first->second;
  if (holder == email) return {};
  namesakes_.insert({holder, std::string(email)});
  return identityInUse(*toldApartBy_, holder);
}

Result<void> IdentityHolders::Claim(const json::value& entry) {
  return toldApartBy_ ? Claim(FindText(entry, toldApartBy_->Key), EmailOf(entry)) : Result<void>();
}

std::string_view IdentityOf(std::string_view protocol, const Client& client) {
  const Identity* toldApartBy = ToldApartBy(protocol);
  return toldApartBy ? std::string_view(client.*toldApartBy->Value) : "";
}

std::unordered_set<std::string> EmailsOfNamesakes(std::string_view protocol,
                                                  const SettingsDocument& settings) {
  IdentityHolders holders(protocol);
  for (const json::value& entry : settings.Entries()) std::ignore = holders.Claim(entry);
  return holders.Namesakes();
}

Result<void> CheckJoiningClients(std::string_view protocol, const SettingsDocument& settings,
                                 std::span<const Client> clients) {
  for (const Client& client : clients) TRY(CheckReadable(protocol, client));
  return checkIdentitiesFree(protocol, settings, clients);
}

Result<void> CheckReplacingClient(std::string_view protocol, const SettingsDocument& settings,
                                  const Client& client, const Client& before) {
  TRY(CheckReadable(protocol, client, before));
  if (IdentityOf(protocol, client) == IdentityOf(protocol, before)) return {};
  Client claimant = client;
  claimant.Email = before.Email;
  return checkIdentitiesFree(protocol, settings, {&claimant, 1});
}

Result<void> CheckListedClients(std::string_view protocol, std::span<const Client> clients) {
  IdentityHolders holders(protocol);
  for (const Client& client : clients) {
    Result<void> checked = CheckReadable(protocol, client);
    if (checked) checked = holders.Claim(IdentityOf(protocol, client), client.Email);
    if (!checked) return Wrap(std::move(checked).error(), "client {}", Quoted(client.Email));
  }
  return {};
}

Result<void> CheckChangedClients(std::string_view protocol, std::span<const Client> clients,
                                 std::span<const Client> earlier) {
  std::unordered_map<std::string_view, const Client*> byEmail;
  for (const Client& client : earlier) byEmail.emplace(client.Email, &client);
  const Client nobody;
  for (const Client& client : clients) {
    const auto before = byEmail.find(client.Email);
    Result<void> checked =
        CheckReadable(protocol, client, before == byEmail.end() ? nobody : *before->second);
    if (!checked) return Wrap(std::move(checked).error(), "client {}", Quoted(client.Email));
  }
  return {};
}
