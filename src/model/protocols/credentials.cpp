#include "model/protocols/credentials.h"

#include "base/encoding/encoding.h"
#include "base/random.h"
#include "base/text/text.h"
#include "model/protocols.h"
#include "model/protocols/mtproto.h"
#include "model/protocols/shadowsocks.h"

namespace {

constexpr std::size_t adTagDigits = 32;
constexpr std::size_t longestServedEmail = 255;

Credential credentialOf(std::string_view protocol) { return ProtocolOf(protocol).ClientCredential; }

std::string newPassword() {
  std::string password = NewUuid();
  std::erase(password, '-');
  return password;
}

void fill(std::string& member, const auto& draw) {
  if (member.empty()) member = draw();
}

// Nodes of earlier versions can't serve longer ones over the panel's own servers.
Result<void> checkServedEmail(std::string_view protocol, const Client& client) {
  const ProtocolInfo& info = ProtocolOf(protocol);
  if (!info.Relays.Count) return {};
  const bool mayBeEmpty = protocol == "amneziawg";
  if (client.Email.size() <= longestServedEmail && (mayBeEmpty || !client.Email.empty())) return {};
  return FailAt({"email", client.Email.empty() ? "required" : "max"},
                "{} client email must contain {} {} UTF-8 bytes", info.OwnServer,
                mayBeEmpty ? "at most" : "1 to", longestServedEmail);
}

Result<void> checkEmail(const Client& client) {
  if (Trim(client.Email).empty()) return FailAt({"email", "required"}, "client email is required\n");
  return {};
}

Result<void> checkIdentity(std::string_view protocol, const Client& client) {
  const bool isComplete = [&] {
    switch (credentialOf(protocol)) {
      case Credential::Password: return protocol == "shadowsocks" || !client.Password.empty();
      case Credential::Auth: return !client.Auth.empty();
      case Credential::Secret:
      case Credential::Key: return true;
      case Credential::Id:
      case Credential::IdAndPassword:
      case Credential::None: return !client.ID.empty();
    }
    std::unreachable();
  }();
  if (!isComplete) return Fail("empty client ID\n");
  return {};
}

Result<void> checkIdentityAndSecrets(std::string_view protocol, const Client& client) {
  TRY(checkIdentity(protocol, client));
  if (credentialOf(protocol) == Credential::IdAndPassword && client.Password.empty())
    return FailAt({"password", "required"}, "{} client requires a password\n", protocol);
  if (protocol != "mtproto") return {};
  if (client.Secret.empty()) return FailAt({"secret", "required"}, "mtproto client requires a secret\n");
  return CheckAdTag(client.AdTag);
}

bool isClientField(std::string_view member) {
  return std::ranges::any_of(Client::Fields(),
                             [&](const Field& field) { return EqualIgnoringCase(field.Json, member); });
}

}  // namespace

void FillCredentials(std::string_view protocol, std::string_view domain, Client& client) {
  switch (credentialOf(protocol)) {
    case Credential::IdAndPassword: fill(client.Password, newPassword); [[fallthrough]];
    case Credential::Id: return fill(client.ID, NewUuid);
    case Credential::Password: return fill(client.Password, newPassword);
    case Credential::Auth: return fill(client.Auth, newPassword);
    case Credential::Secret: return fill(client.Secret, [&] { return GenerateFakeTLSSecret(domain); });
    case Credential::Key:
    case Credential::None: return;
  }
}

const Identity* LogsInWith(std::string_view protocol) {
  static constexpr Identity id{"id", &Client::ID}, password{"password", &Client::Password},
      auth{"auth", &Client::Auth}, publicKey{"publicKey", &Client::PublicKey},
      secret{"secret", &Client::Secret};
  switch (credentialOf(protocol)) {
    case Credential::None: return nullptr;
    case Credential::Id:
    case Credential::IdAndPassword: return &id;
    case Credential::Password: return &password;
    case Credential::Auth: return &auth;
    case Credential::Key: return &publicKey;
    case Credential::Secret: return &secret;
  }
  return nullptr;
}

const Identity* ToldApartBy(std::string_view protocol) {
  return ProtocolOf(protocol).ToldApartByEmail ? nullptr : LogsInWith(protocol);
}

bool NeedsPassword(std::string_view protocol) {
  const Credential credential = credentialOf(protocol);
  return credential == Credential::Password || credential == Credential::IdAndPassword;
}

std::string FakeTlsDomain(const json::value& settings) {
  const std::string domain = Trim(FindText(settings, "fakeTlsDomain"));
  return domain.empty() ? "www.wikipedia.org" : domain;
}

Result<void> CheckAdTag(std::string_view adTag) {
  if (adTag.empty() || (adTag.size() == adTagDigits && HexDecode(adTag))) return {};
  return FailAt({"adTag", "format"}, "mtproto client ad tag must be 32 hex characters\n");
}

Result<void> CheckCredentials(std::string_view protocol, const Client& client) {
  TRY(checkServedEmail(protocol, client));
  TRY(checkEmail(client));
  return checkIdentityAndSecrets(protocol, client);
}

Result<void> CheckChangedCredentials(std::string_view protocol, const Client& client) {
  TRY(checkServedEmail(protocol, client));
  TRY(checkIdentity(protocol, client));
  TRY(checkEmail(client));
  return protocol == "mtproto" ? CheckAdTag(client.AdTag) : Result<void>();
}

Result<void> CheckBroughtCredentials(std::string_view protocol, const Client& client) {
  if (credentialOf(protocol) == Credential::Key && client.PublicKey.empty())
    return FailAt({"publicKey", "required"}, "wireguard client requires a key\n");
  TRY(checkIdentityAndSecrets(protocol, client));
  if (protocol == "shadowsocks" && client.Email.empty()) return Fail("empty client ID\n");
  if (protocol == "tuic" && client.Email.empty()) return Fail("empty client email\n");
  return checkServedEmail(protocol, client);
}

Result<void> WriteClientEntry(std::string_view protocol, const json::value& settings, const Client& client,
                              json::object& entry) {
  json::object written = TRY(ParseJsonObject(ToJson(client).Text));
  for (const auto& [member, value] : entry)
    if (!isClientField(member)) written[member] = value;
  if (const json::object* reverse = FindObject(entry, "reverse"); reverse && client.ReverseTag)
    for (const auto& [member, value] : *reverse) FindObject(written, "reverse")->emplace(member, value);
  if (protocol == "shadowsocks") ApplyShadowsocksClientMethod(written, settings);
  entry = std::move(written);
  return {};
}
