/*
 * Reads and writes the settings table, with defaults for what has no row. Reading goes from
 * readRow or ReadSettingRows through open, which decrypts secrets, and writing goes through seal
 * into SetAll, which runs inside a write of the Writer. The single getters fail on a secret that
 * can't be decrypted, whereas reading many fields logs it and goes on with the default. Values
 * that must be drawn once and then stay, such as the panel's GUID, go through drawOnce. The rest
 * derives links, ports and addresses from the stored settings.
 */
#include "store/panel/settings.h"

#include "base/logging/logger.h"
#include "base/maps.h"
#include "base/random.h"
#include "base/text/text.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"
#include "model/panel/rows.h"
#include "model/panel/subscription_formats.h"
#include "net/url.h"
#include "store/panel/setting_keys.h"

namespace store {
namespace {

// If a key has several rows, the one with the lowest id wins.
Result<std::optional<std::string>> readRow(db::Handle& handle, const std::string& key) {
  const auto values =
      TRY(handle.Query<std::string>("SELECT value FROM settings WHERE key = ? ORDER BY id LIMIT 1", key));
  if (values.empty()) return std::nullopt;
  return values.front();
}

// The error quotes the text, so this isn't for secrets.
template <class T>
Result<T> parse(const std::string& key, const std::string& text) {
  T value{};
  if (!ReadText(text, value)) return Fail("key <{}> has an invalid value: \"{}\"", key, text);
  return value;
}

// Adds a scheme if there is none. Returns "" for schemes that run scripts.
std::string asLink(const std::string& setting) {
  const std::string text = Trim(setting);
  if (net::RunsScript(text)) return {};
  if (text.empty() || text.find("://") != text.npos || text.starts_with("mailto:") ||
      text.starts_with("tel:"))
    return text;
  return "https://" + text;
}

// Reading must yield a usable mode whatever the row holds, so unknown text becomes "none". An
// empty one is derived from the address, as normalizeProfileMode does.
std::string profileMode(const std::string& stored, const std::string& url) {
  if (stored.empty()) return Trim(url).empty() ? "none" : "custom";
  return stored == "custom" || stored == "builtin" ? stored : "none";
}

std::string withLastSlash(std::string address) {
  if (!address.ends_with('/')) address += '/';
  return address;
}

std::string subscriptionBase(const AllSetting& settings, const std::string& requestHost,
                             std::string_view scheme = "https") {
  // A proxy that serves one format serves all.
  if (std::string given = net::OriginOf(settings.SubURI); !given.empty()) return given;
  const bool tls = scheme == "https" && !settings.SubCertFile.empty() && !settings.SubKeyFile.empty();
  const std::string host =
      settings.SubDomain.empty() ? net::HostWithoutPort(requestHost) : settings.SubDomain;
  const std::string base = (tls ? "https://" : "http://") + host;
  return settings.SubPort == (tls ? 443 : 80) ? base : fmt::format("{}:{}", base, settings.SubPort);
}

// Lets GetPanelGuid tell a value that couldn't be stored from one that couldn't be read.
constexpr ErrorKind NotStored;

}  // namespace

// The defaults are computed once, so the random ones among them stay the same as long as this
// object lives.
Settings::Settings(db::Database& database, Writer& writer, const Codec& codec, const Environment& environment)
    : database_(database), writer_(writer), codec_(codec), defaults_(SettingDefaults(environment)) {
  const std::string port = environment.Get("TOLVI_PORT");
  if (port.empty()) return;
  if (ReadText(port, port_) && port_ >= 1 && port_ <= 65535) return;
  // ReadText has already put a number such as 70000 into port_ when the range test fails. Zero
  // means that the environment gives no port, and GetWebPort then takes the setting.
  port_ = 0;
  logger::Warning("TOLVI_PORT is no port and is ignored: {}", port);
}

// Reading ---------------------------------------------------------------------------------------------------

Result<std::string> Settings::GetString(const std::string& key) const {
  // A row with an empty value counts as stored and is returned as "". The default is for keys
  // without a row.
  if (auto stored = TRY(GetStored(key))) return *std::move(stored);
  const auto found = defaults_.find(key);
  if (found == defaults_.end()) return Fail("key <{}> not in defaultValueMap", key);
  return found->second;
}

// Unlike GetString, takes the default in place of an empty value.
Result<std::string> Settings::getFilled(const std::string& key) const {
  std::string text = TRY(GetString(key));
  const auto found = defaults_.find(key);
  return text.empty() && found != defaults_.end() ? found->second : text;
}

// Numbers and switches read through getFilled, because an empty row couldn't be parsed.
Result<bool> Settings::GetBool(const std::string& key) const { return parse<bool>(key, TRY(getFilled(key))); }

Result<std::int64_t> Settings::GetInt(const std::string& key) const {
  return parse<std::int64_t>(key, TRY(getFilled(key)));
}

Result<std::optional<std::string>> Settings::GetStored(const std::string& key) const {
  return GetStored(database_, key);
}

// Takes a handle so that it can also read inside a running write, as Replace does. Fails if there
// is a row that can't be decrypted.
Result<std::optional<std::string>> Settings::GetStored(db::Handle& handle, const std::string& key) const {
  auto stored = TRY(readRow(handle, key));
  if (stored) stored = TRY(open(key, *stored));
  return stored;
}

Result<bool> Settings::IsSet(const std::string& key) const {
  const std::string stored = TRY(readRow(database_, key)).value_or("");
  // A secret that can't be decrypted still counts as set, since its ciphertext is looked at
  // instead. Defaults don't count.
  return !Trim(open(key, stored).value_or(stored)).empty();
}

Result<AllSetting> Settings::read(db::Handle& handle, std::span<const Field> fields) const {
  std::vector<std::string> keys;
  for (const Field& field : fields) keys.push_back(field.Json);
  Texts rows = TRY(ReadSettingRows(handle, keys));
  AllSetting settings;
  for (const Field& field : fields) {
    const std::string key = field.Json;
    // The default goes in first, so the paths below that skip or reject a row leave a valid value
    // behind.
    SetText(settings, field, defaults_.at(key));
    const auto row = rows.find(key);
    if (row == rows.end()) continue;
    const bool isText = std::holds_alternative<std::string*>(field.Of(&settings));
    // An empty row is a real value for text, but for a number or a switch it means the default.
    if (row->second.empty() && !isText) continue;
    const auto text = open(key, row->second);
    if (!text) logger::Warning("setting {} can't be opened: {}", key, text.error().Text);
    else if (!SetText(settings, field, *text))
      logger::Warning("setting {} has an invalid value, using its default: \"{}\"", key, *text);
  }
  // Looks at the raw row and not at the loaded mode, because an empty row has to be told from a
  // default. Runs after the loop, as it needs SubProfileUrl.
  settings.SubProfileMode = profileMode(rows[KeyOf(&AllSetting::SubProfileMode)], settings.SubProfileUrl);
  return settings;
}

// Writing ---------------------------------------------------------------------------------------------------

Result<void> Settings::SetString(const std::string& key, const std::string& value) {
  return SetAll({{key, value}});
}

Result<void> Settings::SetBool(const std::string& key, bool value) {
  return SetString(key, value ? "true" : "false");
}

Result<void> Settings::SetInt(const std::string& key, std::int64_t value) {
  return SetString(key, std::to_string(value));
}

// `more` runs in the same write after the values are stored, and its failure fails the whole call.
Result<void> Settings::SetAll(const Texts& values, const std::function<Result<void>(Write&)>& more) {
  return writer_.Run([&](Write& write) -> Result<void> {
    TRY(SetAll(write, values));
    return more ? more(write) : Result<void>();
  });
}

Result<void> Settings::SetAll(Write& write, const Texts& values) const {
  // Starts with every key and loses those that have a row, so what remains is inserted. With "a"
  // and "b" given and a row for "a" alone, "b" is left.
  Texts missing = values;
  json::array changed;
  for (const Setting& row :
       TRY(db::Find<Setting>(write, "WHERE " + db::In(write, "key"), db::List(KeysOf(values))))) {
    missing.erase(row.Key);
    const std::string& value = values.at(row.Key);
    // Compares decrypted text, so an unchanged secret isn't encrypted again. A row that can't be
    // opened is overwritten. If a key has several rows, each one is brought to the new value.
    if (const auto stored = open(row.Key, row.Value); !stored || *stored != value)
      changed.push_back(json::array{TRY(seal(row.Key, value)), row.Id});
  }
  // One statement updates all changed rows. The pairs hold the text first and the id second, the
  // order in which Given names its columns.
  if (!changed.empty())
    TRY(db::Send(write,
                 "UPDATE settings SET value = given.text FROM " + db::Given(write, "text", {"row_id"}) +
                     " WHERE id = given.row_id",
                 CompactJson(changed)));
  std::vector<Setting> added;
  for (const auto& [key, value] : missing) added.push_back({.Key = key, .Value = TRY(seal(key, value))});
  return db::InsertAll(write, added);
}

// Stores the value only if the present one is `expected`, where nullopt stands for no row. The
// comparison belongs inside the write, so that it applies to the value being replaced. False means
// that something else was found and nothing was changed.
Result<bool> Settings::Replace(const std::string& key, const std::optional<std::string>& expected,
                               const std::string& value) {
  return writer_.Run([&](Write& write) -> Result<bool> {
    if (TRY(GetStored(write, key)) != expected) return false;
    TRY(SetAll(write, {{key, value}}));
    return true;
  });
}

Result<std::string> Settings::GetXrayOutboundTestUrl() const { return getFilled(OutboundTestUrlKey); }

Result<void> Settings::SetXrayOutboundTestUrl(const std::string& url) {
  // An empty address stores the default, and doesn't remove the row.
  const std::string& wanted = url.empty() ? defaults_.at(OutboundTestUrlKey) : url;
  return SetString(OutboundTestUrlKey, TRY(net::SanitizeHTTPURL(wanted)));
}

// Deletes the rows of the five settings that decide where the panel is reached, so that their
// defaults apply again. The base path returns to the one from the environment, and all other
// settings stay.
Result<void> Settings::ResetSettings() {
  return writer_.Run([](Write& write) -> Result<void> {
    using S = AllSetting;
    for (const SettingMember setting : std::initializer_list<SettingMember>{
             &S::WebListen, &S::WebDomain, &S::WebPort, &S::WebBasePath, &S::SubListen})
      TRY(db::Send(write, "DELETE FROM settings WHERE key = ?", KeyOf(setting)));
    return {};
  });
}

// The counterpart of open. Both take the label from PlaceOfSecret, so what one binds the other can
// decrypt, and settings that aren't secrets pass through unchanged.
Result<std::string> Settings::seal(const std::string& key, const std::string& value) const {
  const auto place = PlaceOfSecret(key);
  return place ? codec_.EncryptBound(*place, value) : value;
}

Result<std::string> Settings::open(const std::string& key, const std::string& stored) const {
  const auto place = PlaceOfSecret(key);
  return place ? codec_.DecryptBound(*place, stored) : stored;
}

// Generated once --------------------------------------------------------------------------------------------

// Returns the stored value, or stores and returns `fresh`. A blank or undecryptable row counts as missing.
// Fails with NotStored if there is none and `fresh` can't be stored.
Result<std::string> Settings::drawOnce(const std::string& key, const std::string& fresh) {
  const auto find = [&](db::Handle& handle) -> Result<std::string> {
    return Trim(open(key, TRY(readRow(handle, key)).value_or("")).value_or(""));
  };
  // The usual case ends here without a write. An error in this read keeps its own kind and doesn't
  // become NotStored.
  if (std::string stored = TRY(find(database_)); !stored.empty()) return stored;
  const auto drawn = writer_.Run([&](Write& write) -> Result<std::string> {
    // Looks again inside the write, since another caller may have stored a value after the first
    // look. Both callers then return the same one.
    if (std::string stored = TRY(find(write)); !stored.empty()) return stored;
    TRY(SetAll(write, {{key, fresh}}));
    return fresh;
  });
  if (!drawn) return FailAs(NotStored, "{}", drawn.error().Text);
  return drawn;
}

// A panel whose disk is full starts with a value that holds until it ends. One that can't read its value must
// not take another.
Result<std::string> Settings::GetPanelGuid() {
  // Taken from the defaults and not generated here, so repeated calls return the same GUID even if
  // storing keeps failing.
  const std::string& fresh = defaults_.at(PanelGuidKey);
  auto drawn = drawOnce(PanelGuidKey, fresh);
  if (drawn || !drawn.error().Is(NotStored)) return drawn;
  logger::Warning("save panelGuid failed: {}", drawn.error().Text);
  return fresh;
}

std::string Settings::ExternalSubscriptionHwid() {
  const auto id = drawOnce("externalSubHwid", "korvo-server-" + NewUuid());
  logger::WarnIfFailed(id, "persisting the external subscription hwid failed");
  // Each call draws a new id, so one that wasn't stored would differ the next time. The result is
  // "" instead.
  return id.value_or("");
}

// Derived values --------------------------------------------------------------------------------------------

Result<std::string> Settings::GetBasePath() const {
  return net::NormalizeBasePath(TRY(Get<&AllSetting::WebBasePath>()));
}

Result<std::int64_t> Settings::GetWebPort() const {
  // A port from the environment takes precedence over the stored one.
  if (port_) return port_;
  return Get<&AllSetting::WebPort>();
}

// Tries the stored zone, then the default one, then UTC, so a bad name costs a log entry but not
// the caller's work. A setting that can't be read is still an error.
Result<TimeZone> Settings::GetTimeLocation() const {
  const std::string name = TRY(Get<&AllSetting::TimeLocation>());
  auto zone = TimeZone::Load(name);
  if (zone) return zone;
  logger::Error("location <{}> not exist, using default location: {}", name, zone.error().Text);
  zone = TimeZone::Load(defaults_.at(KeyOf(&AllSetting::TimeLocation)));
  if (zone) return zone;
  logger::Error("failed to load default location, using UTC: {}", zone.error().Text);
  return TimeZone::Load("");
}

Result<std::string> Settings::GetSubSupportUrl() const {
  return asLink(TRY(Get<&AllSetting::SubSupportUrl>()));
}

Result<std::string> Settings::GetSubProfileUrl() const {
  return asLink(TRY(Get<&AllSetting::SubProfileUrl>()));
}

Result<std::string> Settings::GetExternalSubUserAgent() const {
  const std::string agent = Trim(TRY(Get<&AllSetting::ExternalSubUserAgent>()));
  // A blank agent, even one made of spaces, is replaced, so the request has a name to send.
  return agent.empty() ? "v2rayNG/1.8.5" : agent;
}

Result<std::string> Settings::GetXrayConfigTemplate() const { return GetString(XrayTemplateKey); }

Result<std::string> Settings::BuildSubURIBase(const std::string& host, std::string_view scheme) const {
  return subscriptionBase(TRY(GetAllSetting()), host, scheme);
}

Result<json::object> Settings::GetDefaultSettings(const std::string& host) const {
  const AllSetting settings = TRY(GetAllSetting());
  // Leaves the scheme at "https", so the certificate files decide whether the links get it.
  const std::string base = subscriptionBase(settings, host);
  json::object presets{
      {"expireDiff", settings.ExpireDiff},
      {"trafficDiff", settings.TrafficDiff},
      {"pageSize", settings.PageSize},
      {"webCertFile", settings.WebCertFile},
      {"webKeyFile", settings.WebKeyFile},
      {"datepicker", settings.Datepicker},
      {"happLinkEnable", settings.HappLinkEnable},
  };
  for (const FormatSettings& format : SubscriptionFormats()) {
    const bool isServed = settings.SubEnable && settings.*format.Enable;
    const std::string &path = settings.*format.Path, &own = settings.*format.Uri;
    presets[KeyOf(format.Enable)] = settings.*format.Enable;
    presets[KeyOf(format.Path)] = path;
    presets[KeyOf(format.Uri)] = !own.empty() ? withLastSlash(own) : isServed ? base + path : "";
  }
  return presets;
}

// Takes defaults_ and not a blank AllSetting, so the base path from the environment shows. Secrets
// are left out.
Settings::Texts Settings::GetFactoryDefaults() const {
  Texts defaults;
  for (const Field& field : AllSetting::Fields())
    if (!PlaceOfSecret(field.Json)) defaults[field.Json] = defaults_.at(field.Json);
  return defaults;
}

}  // namespace store
