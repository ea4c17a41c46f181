/*
 * Carries settings and users of this machine across the import of another database. The capture
 * functions read them from a database; the restore functions then write them into the imported
 * one. Keys of the machine are restored one by one, but the subscription address as a whole or not
 * at all, depending on hasSubscriptionAddress.
 */
#include "store/panel/host_bound.h"

#include "base/text/text.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/panel/rows.h"
#include "model/panel/subscription_formats.h"
#include "store/panel/setting_keys.h"

namespace store {
namespace {

using S = AllSetting;

const std::vector<std::string> keysOfMachine{
    KeyOf(&S::WebListen),   KeyOf(&S::WebDomain),      KeyOf(&S::WebPort),   KeyOf(&S::WebCertFile),
    KeyOf(&S::WebKeyFile),  KeyOf(&S::WebBasePath),    KeyOf(&S::SubListen), PanelGuidKey,
    TrustedMastersKey,      "nodeMtlsCaCertPem",       "nodeMtlsCaKeyPem",   "nodeMtlsClientCertPem",
    "nodeMtlsClientKeyPem", "nodeMtlsClientCertSha256"};

// Where clients' apps look for their subscriptions. These settings make sense only together.
std::vector<std::string> keysOfSubscriptionAddress() {
  std::vector<std::string> keys{"subDomainsBefore", KeyOf(&S::SubDomain), KeyOf(&S::SubPort),
                                KeyOf(&S::SubCertFile), KeyOf(&S::SubKeyFile)};
  for (const FormatSettings& format : SubscriptionFormats()) keys.push_back(KeyOf(format.Uri));
  return keys;
}

// A port that equals the default doesn't count as an address of one's own. With just that row
// stored, the result is false and the imported address stays; with a non-empty SubDomain as well,
// it is true.
bool hasSubscriptionAddress(const HostBoundSettings& settings) {
  return std::ranges::any_of(keysOfSubscriptionAddress(), [&](const std::string& key) {
    const auto own = settings.find(key);
    if (own == settings.end() || own->second.empty()) return false;
    return key != KeyOf(&S::SubPort) || own->second != std::to_string(AllSetting().SubPort);
  });
}

// Without them, the imported nodes would not trust this panel.
constexpr std::string_view hostBoundKeepIfAbsent[] = {"nodeMtlsCaCertPem", "nodeMtlsCaKeyPem",
                                                      "nodeMtlsClientCertPem", "nodeMtlsClientKeyPem",
                                                      TrustedMastersKey};

Result<void> restore(db::Handle& imported, const std::string& key, const HostBoundSettings& settings) {
  const auto own = settings.find(key);
  // Must come before the deletion, or the imported value of such a key would be lost with nothing
  // to replace it.
  if (own == settings.end() && std::ranges::count(hostBoundKeepIfAbsent, key)) return {};
  TRY(Wrap(imported.Execute("DELETE FROM settings WHERE key = ?", key),
           "Import: could not drop imported setting {}", Quoted(key)));
  if (own == settings.end()) return {};
  return Wrap(db::Insert(imported, Setting{.Key = key, .Value = own->second}),
              "Import: could not restore setting {} for this machine", Quoted(key));
}

}  // namespace

Result<HostBoundSettings> CaptureHostBoundSettings(db::Handle& handle) {
  std::vector<std::string> keys = keysOfSubscriptionAddress();
  std::ranges::copy(keysOfMachine, std::back_inserter(keys));
  return ReadSettingRows(handle, keys);
}

Result<void> RestoreHostBoundSettings(db::Handle& imported, const HostBoundSettings& settings) {
  for (const std::string& key : keysOfMachine) TRY(restore(imported, key, settings));
  // Includes keys that this machine lacks: their imported rows are dropped, so parts of two
  // addresses don't mix.
  if (hasSubscriptionAddress(settings))
    for (const std::string& key : keysOfSubscriptionAddress()) TRY(restore(imported, key, settings));
  return {};
}

Result<std::vector<User>> CaptureUsers(db::Handle& handle) { return db::Find<User>(handle, "ORDER BY id"); }

Result<void> RestoreUsersIfNone(db::Handle& imported, const std::vector<User>& users) {
  // One imported user is enough to leave the table as it is, so ids and names can't clash with
  // those being added.
  if (!TRY(imported.Query<std::int64_t>("SELECT id FROM users LIMIT 1")).empty()) return {};
  for (const User& user : users) TRY(db::Insert(imported, user));
  return {};
}

}  // namespace store
