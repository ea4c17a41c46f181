/*
 * Supplies the default of a setting, its stored text and the label for its encryption. Defaults
 * come from a fixed list, then from a blank AllSetting, and last from the environment, where a
 * later source replaces an earlier one. Stored text is returned as it is, so a caller has to
 * decrypt it with the label from PlaceOfSecret.
 */
#include "store/panel/setting_keys.h"

#include "base/logging/logger.h"
#include "base/random.h"
#include "db/expressions.h"
#include "model/panel/all_setting.h"
#include "model/panel/xray_template.h"
#include "net/url.h"

namespace store {
namespace {

// Falls back to "/" with a warning if the path isn't clean, so a bad variable doesn't keep the
// panel from starting.
std::string firstBasePath(const Environment& environment) {
  const std::string path = environment.Get("TOLVI_INIT_WEB_BASE_PATH");
  if (net::IsCleanPath(path)) return net::NormalizeBasePath(path);
  logger::Warning("TOLVI_INIT_WEB_BASE_PATH holds an invalid character and is ignored");
  return "/";
}

}  // namespace

std::map<std::string, std::string> SettingDefaults(const Environment& environment) {
  std::map<std::string, std::string> defaults = {
      {XrayTemplateKey, DefaultXrayTemplate},
      {OutboundTestUrlKey, "https://www.gstatic.com/generate_204"},
      {DevelopmentChannelKey, "false"},
      {WarpKey, ""},
      {"warpLastUpdate", "0"},
      {NordKey, ""},
      {PiaKey, ""},
      {PanelGuidKey, NewUuid()},
      {"twoFactorUsedCodes", ""},
      {"nodeMtlsCaCertPem", ""},
      {"nodeMtlsCaKeyPem", ""},
      {"nodeMtlsClientCertPem", ""},
      {"nodeMtlsClientKeyPem", ""},
      {"nodeMtlsClientCertSha256", ""},
      {TrustedMastersKey, ""},
  };
  const AllSetting blank;
  for (const Field& field : AllSetting::Fields()) defaults[field.Json] = GetText(blank, field);
  // Has to follow the loop, which also writes the blank WebBasePath under this key.
  defaults[KeyOf(&AllSetting::WebBasePath)] = firstBasePath(environment);
  return defaults;
}

// Of several rows with one key, the one with the lowest id counts.
Result<std::map<std::string, std::string>> ReadSettingRows(db::Handle& handle,
                                                           const std::vector<std::string>& keys) {
  return handle.QueryAs<std::map<std::string, std::string>>(
      "SELECT key, value FROM settings WHERE " + db::In(handle, "key") + " ORDER BY id", db::List(keys));
}

std::optional<std::string> PlaceOfSecret(std::string_view key) {
  // Including the list with SECRET defined puts the key of each secret listed there into this
  // array.
  constexpr std::string_view secrets[] = {
#define SECRET(member, itsKey) itsKey,
#include "model/panel/all_setting.inc"
      WarpKey, NordKey};
  // "warp" gives "settings/warp", while the two PEM keys below are labels by themselves.
  // Ciphertext is bound to its label, so a changed label makes stored secrets undecryptable.
  if (std::ranges::count(secrets, key)) return fmt::format("settings/{}", key);
  if (key == "nodeMtlsCaKeyPem" || key == "nodeMtlsClientKeyPem") return std::string(key);
  return std::nullopt;
}

}  // namespace store
