#include "outbounds/vpn/pia/service.h"

#include <set>

#include "base/files/files.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "outbounds/vpn/pia/exchange.h"
#include "outbounds/vpn/pia/registration.h"
#include "store/panel/setting_keys.h"

namespace outbounds {
namespace {

constexpr std::int64_t tokenLife = 24 * 3600;  // in seconds

std::string hintOf(const std::string& username) {
  if (username.size() <= 4) return std::string(username.size(), '*');
  return username.substr(0, 2) + std::string(username.size() - 4, '*') + username.substr(username.size() - 2);
}

bool isCountry(std::string_view code) {
  return code.size() == 2 && std::ranges::all_of(code, [](char c) { return c >= 'A' && c <= 'Z'; });
}

// For example "pia-de-berlin-berlin423" for a server "berlin423.example.org" in "de_berlin".
std::string tagOf(const PiaRegion& region, const PiaServer& server) {
  std::string tag = LowerAscii("pia-" + region.Id + "-" + Split(server.Host, '.').front());
  std::ranges::replace(tag, '_', '-');
  return tag;
}

}  // namespace

std::span<const Field> PiaAccountView::Fields() {
  static constexpr Field fields[] = {
      Key<&PiaAccountView::Username>("username"),
      Key<&PiaAccountView::AccountHint>("accountHint"),
  };
  return fields;
}

std::span<const Field> PiaCountryView::Fields() {
  static constexpr Field fields[] = {Key<&PiaCountryView::Code>("code")};
  return fields;
}

std::span<const Field> PiaRegionView::Fields() {
  static constexpr Field fields[] = {
      Key<&PiaRegionView::ID>("id"),
      Key<&PiaRegionView::Name>("name"),
  };
  return fields;
}

std::span<const Field> PiaServerView::Fields() {
  static constexpr Field fields[] = {
      Key<&PiaServerView::Hostname>("hostname"),
      Key<&PiaServerView::IP>("ip"),
      Key<&PiaServerView::RegionID>("regionId"),
      Key<&PiaServerView::RegionName>("regionName"),
  };
  return fields;
}

std::span<const Field> PiaServersView::Fields() {
  static constexpr Field fields[] = {
      Nested<&PiaServersView::Regions>("regions"),
      Nested<&PiaServersView::Servers>("servers"),
  };
  return fields;
}

std::span<const Field> PiaKeyView::Fields() {
  static constexpr Field fields[] = {
      Key<&PiaKeyView::Tag>("tag"),
      Key<&PiaKeyView::Hostname>("hostname"),
      Key<&PiaKeyView::SecretKey>("secretKey"),
      Key<&PiaKeyView::Address>("address"),
      Key<&PiaKeyView::PublicKey>("publicKey"),
      Key<&PiaKeyView::Endpoint>("endpoint"),
  };
  return fields;
}

// As the setting stores it.
struct PiaService::Account {
  std::string Username;
  std::string Token;
  std::int64_t ExpiresAt = 0;  // of the token, in Unix seconds; 0 for never

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&Account::Username>("username"),
        Key<&Account::Token>("token"),
        Key<&Account::ExpiresAt>("tokenExpiresAt"),
    };
    return fields;
  }
};

PiaService::PiaService(Sources sources)
    : sources_(std::move(sources)),
      catalog_(
          [this](const Context& context) -> Result<std::vector<PiaRegion>> {
            const std::string key = TRY(readKey("pia-servers.pem"));
            return FetchPiaRegions(sources_.Http, context, sources_.Servers, key);
          },
          sources_.Now) {}

Result<PiaAccountView> PiaService::Login(const Context& context, const std::string& username,
                                         const std::string& password) {
  Account account{.Username = Trim(username)};
  account.Token = TRY(FetchPiaToken(sources_.Http, context, sources_.Tokens, account.Username, password));
  account.ExpiresAt = sources_.Now() / 1000 + tokenLife;
  TRY(sources_.Settings.SetString(store::PiaKey, TRY(seal(account))));
  return PiaAccountView{account.Username, hintOf(account.Username)};
}

Result<std::optional<PiaAccountView>> PiaService::GetPiaData() {
  const auto account = TRY(load());
  if (!account || account->Token.empty()) return std::nullopt;
  return PiaAccountView{account->Username, hintOf(account->Username)};
}

Result<void> PiaService::DelPiaData() { return sources_.Settings.SetString(store::PiaKey, ""); }

Result<std::vector<PiaCountryView>> PiaService::GetCountries(const Context& context) {
  const PiaCatalog::Regions regions = TRY(catalog_.ListRegions(context));
  std::set<std::string> codes;
  for (const PiaRegion& region : *regions) codes.insert(region.Country);
  std::vector<PiaCountryView> countries;
  for (const std::string& code : codes) countries.push_back({code});
  return countries;
}

Result<PiaServersView> PiaService::GetServers(const Context& context, const std::string& country) {
  const std::string code = CountryCode(country);
  if (!isCountry(code)) return FailAs(PiaInvalidInput, "Select a country.");
  const PiaCatalog::Regions regions = TRY(catalog_.ListRegions(context));
  PiaServersView view;
  for (const PiaRegion& region : *regions) {
    if (region.Country != code) continue;
    view.Regions.push_back({region.Id, region.Name});
    for (const PiaServer& server : region.Servers)
      view.Servers.push_back({server.Host, server.Address, region.Id, region.Name});
  }
  return view;
}

Result<PiaKeyView> PiaService::AddKey(const Context& context, const std::string& server) {
  const std::string wanted = Trim(server);
  if (wanted.empty()) return FailAs(PiaInvalidInput, "Select a PIA server.");
  const auto account = TRY(load());
  if (!account || account->Token.empty())
    return FailAs(PiaTokenRejected, "Sign in with a PIA account first.");
  if (account->ExpiresAt > 0 && sources_.Now() / 1000 >= account->ExpiresAt)
    return FailAs(PiaTokenRejected, "The PIA token has expired. Sign in again.");

  const PiaCatalog::Regions regions = TRY(catalog_.ListRegions(context));
  for (const PiaRegion& region : *regions)
    for (const PiaServer& known : region.Servers) {
      const std::string tag = tagOf(region, known);
      if (known.Host != wanted && tag != wanted) continue;
      const WireguardKeypair keys = GenerateWireguardKeypair();
      const std::string authority = TRY(readKey("pia-authority.pem"));
      const PiaRegistration registration =
          TRY(RegisterPiaKey(context, {known, sources_.KeyPort, authority, account->Token, keys.PublicKey}));
      return PiaKeyView{tag,
                        known.Host,
                        keys.PrivateKey,
                        registration.PeerAddress,
                        registration.ServerKey,
                        registration.Endpoint};
    }
  return FailAs(PiaServerNotFound, "The selected PIA server was not found.");
}

Result<std::optional<PiaService::Account>> PiaService::load() {
  const std::string stored = TRY(sources_.Settings.GetString(store::PiaKey));
  if (Trim(stored).empty()) return std::nullopt;
  Account account = TRY(FromJson<Account>(stored));
  const std::string sealed = std::exchange(account.Token, "");
  const ::Codec& codec = sources_.Codec;
  if (Codec::IsEncrypted(sealed) && !codec.Enabled())
    return FailAs(PiaTokenRejected,
                  "The PIA token is encrypted but NODE_TOKEN_ENCRYPTION is off. Sign in again.");
  account.Token = TRY(codec.DecryptBound(store::PiaTokenPlace, sealed));
  if (codec.Enabled() && !sealed.empty() && !codec.EncryptedWithActive(sealed))
    TRY(sources_.Settings.Replace(store::PiaKey, stored, TRY(seal(account))));
  return account;
}

Result<std::string> PiaService::seal(const Account& account) const {
  Account sealed = account;
  sealed.Token = TRY(sources_.Codec.EncryptBound(store::PiaTokenPlace, account.Token));
  return ToJson(sealed).Text;
}

Result<std::string> PiaService::readKey(const std::string& file) const {
  const auto key = ReadFile(sources_.KeysFolder + "/" + file);
  if (key) return key;
  return FailAs(PiaKeysMissing, "PIA is unavailable: the panel's folder of keys has no file {}.", file);
}

}  // namespace outbounds
