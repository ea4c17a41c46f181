#include "store/panel/settings_page.h"

#include "base/pattern.h"
#include "base/text.h"
#include "base/totp.h"
#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "model/ports.h"
#include "model/protocols/tunnel_clients.h"
#include "model/stream/finalmask.h"
#include "net/listen_trial.h"
#include "net/url.h"
#include "store/panel/api_tokens.h"
#include "store/panel/setting_keys.h"
#include "store/panel/setting_rules.h"

namespace store {
namespace {

Result<void> normalizeModes(AllSetting& settings) {
  if (settings.SubHostSortMode.empty()) settings.SubHostSortMode = "inbound-first";
  if (settings.SubHostSortMode != "inbound-first" && settings.SubHostSortMode != "hosts-first")
    return Fail("subscription host sort mode must be inbound-first or hosts-first");
  std::string& mode = settings.SubProfileMode;
  if (mode.empty()) mode = Trim(settings.SubProfileUrl).empty() ? "none" : "custom";
  if (mode != "none" && mode != "builtin" && mode != "custom")
    return Fail("subscription profile mode must be none, builtin, or custom");
  return {};
}

Result<void> sanitizeAddresses(AllSetting& settings) {
  const std::pair<const char*, std::string*> addresses[] = {
      {"tgBotAPIServer", &settings.TgBotAPIServer},
      {"externalTrafficInformURI", &settings.ExternalTrafficInformURI},
      {"subURI", &settings.SubURI},
      {"subJsonURI", &settings.SubJsonURI},
      {"subClashURI", &settings.SubClashURI},
  };
  for (const auto& [key, address] : addresses) {
    auto sanitized = net::SanitizeHTTPURL(*address);
    if (!sanitized) return Wrap(std::move(sanitized).error(), "{}", key);
    *address = *std::move(sanitized);
  }
  return {};
}

// Text that is not a JSON object is accepted.
Result<void> checkFinalMask(const std::string& mask) {
  const auto parsed = ParseJsonObject(mask);
  return parsed ? CheckSalamanderPasswords(*parsed) : Result<void>();
}

// Returns the paths of the subscription formats that are enabled.
std::vector<std::string> subscriptionPaths(const AllSetting& settings) {
  if (!settings.SubEnable) return {};
  std::vector<std::string> paths = {settings.SubPath};
  if (settings.SubJsonEnable) paths.push_back(settings.SubJsonPath);
  if (settings.SubClashEnable) paths.push_back(settings.SubClashPath);
  return paths;
}

Result<void> checkSubscriptionPaths(const AllSetting& before, const AllSetting& wanted) {
  std::vector<std::string> paths = subscriptionPaths(wanted);
  if (paths == subscriptionPaths(before)) return {};
  std::ranges::sort(paths);
  const auto twice = std::ranges::adjacent_find(paths);
  if (twice == paths.end()) return {};
  return Fail("two subscription routes have the same path: {}", *twice);
}

std::vector<std::string> keysOf(const Settings::Texts& texts) {
  std::vector<std::string> keys;
  for (const auto& [key, text] : texts) keys.push_back(key);
  return keys;
}

bool keepsStoredSecret(std::string_view key, const AllSetting& wanted, const ClearedSecrets& cleared) {
  if (key == "tgBotToken") return !cleared.TgBotToken;
  if (key == "ldapPassword") return !cleared.LdapPassword;
  if (key == "smtpPassword") return !cleared.SmtpPassword;
  if (key == "discordBotToken") return !cleared.DiscordBotToken;
  return key == "twoFactorToken" && wanted.TwoFactorEnable;
}

}  // namespace

AllSetting WithoutSecrets(AllSetting settings) {
  for (const Field& field : AllSetting::Fields())
    if (SecretSetting::Find(field.Json)) SetText(settings, field, "");
  return settings;
}

Result<AllSettingView> SettingsPage::GetAllSettingView() {
  AllSettingView view;
  static_cast<AllSetting&>(view) = WithoutSecrets(TRY(settings_.GetAllSetting()));
  view.HasTgBotToken = TRY(settings_.IsSet("tgBotToken"));
  view.HasTwoFactorToken = TRY(settings_.IsSet("twoFactorToken"));
  view.HasLdapPassword = TRY(settings_.IsSet("ldapPassword"));
  view.HasSmtpPassword = TRY(settings_.IsSet("smtpPassword"));
  view.HasDiscordBotToken = TRY(settings_.IsSet("discordBotToken"));
  view.HasWarpSecret = TRY(settings_.IsSet("warp"));
  view.HasNordSecret = TRY(settings_.IsSet("nord"));
  view.HasApiToken = TRY(AnyApiTokenEnabled(database_));
  return view;
}

Result<void> SettingsPage::UpdateAllSetting(const AllSetting& before, AllSetting wanted,
                                            const ClearedSecrets& cleared) {
  TRY(normalizeModes(wanted));
  TRY(sanitizeAddresses(wanted));
  TRY(Pattern::Compile(wanted.SubJsonUserAgentRegex));
  TRY(Pattern::Compile(wanted.SubClashUserAgentRegex));
  TRY(checkJsonDns(wanted.SubJsonDns));
  TRY(checkFinalMask(wanted.SubJsonFinalMask));
  TRY(CheckValid(wanted, settings_.PanelPort(wanted)));
  if (wanted.SubDomain != before.SubDomain) TRY(CheckSubDomain(wanted.SubDomain));
  if (wanted.SmtpTo != before.SmtpTo) TRY(CheckRecipients(wanted.SmtpTo));
  TRY(checkTwoFactor(before, wanted));
  TRY(checkSubscriptionPaths(before, wanted));
  TRY(checkListeners(before, wanted));
  TRY(checkJsonSubscription(before, wanted));

  return writer_.Run([&](Write& write) -> Result<void> {
    const AllSetting now = TRY(settings_.GetAllSetting());  // includes concurrent changes
    Settings::Texts texts;
    for (const Field& field : AllSetting::Fields()) {
      const std::string text = GetText(wanted, field);
      if (Trim(text).empty() && keepsStoredSecret(field.Json, wanted, cleared)) continue;
      texts[field.Json] = text == GetText(before, field) ? GetText(now, field) : text;
    }
    return settings_.SetAll(write, texts);
  });
}

Result<void> SettingsPage::ChangeSettings(const Settings::Texts& changed) {
  AllSetting settings = TRY(settings_.GetAllSetting());
  for (const auto& [key, text] : changed) {
    const auto field = std::ranges::find(AllSetting::Fields(), std::string_view(key), &Field::Json);
    if (field == AllSetting::Fields().end()) return Fail("unknown setting: {}", key);
    if (!SetText(settings, *field, text)) return Fail("{} has an invalid value: \"{}\"", key, text);
  }
  for (const Issue& issue : CheckRules(AllSetting::Fields(), &settings))
    if (changed.contains(issue.Field)) return Fail("{}", issue.Message);
  TRY(CheckValid(settings, settings_.PanelPort(settings), keysOf(changed)));
  if (changed.contains("subDomain")) TRY(CheckSubDomain(settings.SubDomain));
  if (changed.contains("smtpTo")) TRY(CheckRecipients(settings.SmtpTo));
  Settings::Texts texts;
  for (const Field& field : AllSetting::Fields())
    if (changed.contains(field.Json)) texts[field.Json] = GetText(settings, field);
  return writer_.Run([&](Write& write) { return settings_.SetAll(write, texts); });
}

Result<void> SettingsPage::checkJsonDns(const std::string& dns) {
  if (Trim(dns).empty() || !hooks_.JsonDns) return {};
  const auto checked = hooks_.JsonDns(dns);
  if (!checked) return Fail("JSON subscription DNS is invalid: {}", checked.error().Text);
  return {};
}

// These settings are part of every client's configuration, which a core refuses as a whole. Each is tried
// alone, so that a fault in one that was stored before doesn't block changes of the others.
Result<void> SettingsPage::checkJsonSubscription(const AllSetting& before, const AllSetting& wanted) {
  if (!hooks_.JsonSubscription) return {};
  for (const auto setting :
       {&AllSetting::SubJsonMux, &AllSetting::SubJsonRules, &AllSetting::SubJsonFinalMask}) {
    if (wanted.*setting == before.*setting) continue;
    AllSetting alone;
    alone.*setting = wanted.*setting;
    const auto checked = hooks_.JsonSubscription(alone);
    // The apps bring geofiles of their own, which may have lists that this server's lack.
    if (!checked && !checked.error().Text.contains(".dat"))
      return Fail("the clients' apps would refuse the JSON subscription: {}", checked.error().Text);
  }
  return {};
}

// Without a usable secret every code is wrong, and nobody could log in any more.
Result<void> SettingsPage::checkTwoFactor(const AllSetting& before, const AllSetting& wanted) {
  if (!wanted.TwoFactorEnable) return {};
  const std::string& sent = wanted.TwoFactorToken;
  if (IsTotpSecret(Trim(sent).empty() ? before.TwoFactorToken : sent)) return {};
  const bool cantBeOpened = before.TwoFactorToken.empty() && TRY(settings_.IsSet("twoFactorToken"));
  if (before.TwoFactorEnable && cantBeOpened && Trim(sent).empty()) return {};
  return Fail("two-factor login needs a secret in base32");
}

// An address that can't be opened would keep the panel from starting again.
Result<void> SettingsPage::checkListeners(const AllSetting& before, const AllSetting& wanted) {
  const std::int64_t panelPort = settings_.PanelPort(wanted);
  if (wanted.WebListen != before.WebListen || panelPort != settings_.PanelPort(before))
    TRY(checkListener("panel", wanted.WebListen, panelPort));
  if (!wanted.SubEnable) return {};
  if (!before.SubEnable || wanted.SubListen != before.SubListen || wanted.SubPort != before.SubPort)
    TRY(checkListener("subscription server", wanted.SubListen, wanted.SubPort));
  return {};
}

Result<void> SettingsPage::checkListener(const char* name, const std::string& listen, std::int64_t port) {
  const char* atThisPort = "WHERE enable AND node_id IS NULL AND port = ?";
  for (const Inbound& inbound : TRY(db::Find<Inbound>(database_, atThisPort, port))) {
    const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(json::value());
    const json::value settings = ParseJson(inbound.Settings.Text).value_or(json::value());
    if (!(InboundTransports(inbound.Protocol, stream, settings) & Tcp)) continue;
    if (ListenOverlaps({listen}, {inbound.Listen, StreamV6Only(stream)}))
      return Fail("the {} can't listen on port {}: inbound {} holds it", name, port, inbound.Tag);
  }
  const char* amneziawg = "WHERE enable AND node_id IS NULL AND protocol = 'amneziawg'";
  for (const Inbound& inbound : TRY(db::Find<Inbound>(database_, amneziawg))) {
    const json::value settings = ParseJson(inbound.Settings.Text, OneBlock()).value_or(nullptr);
    if (const json::value* client = FindPortForwarder(settings, port))
      return Fail("the {} can't listen on port {}: inbound {} forwards it to its client {}", name, port,
                  inbound.Tag, FindText(*client, "email"));
  }
  const bool held = hooks_.HoldsPort && hooks_.HoldsPort(port);
  const auto tried = net::TryListen(listen, held ? 0 : port);
  if (!tried) return Fail("the {} can't listen there: {}", name, tried.error().Text);
  return {};
}

}  // namespace store
