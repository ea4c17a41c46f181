// The panel's settings: strings by key, with a default for each.
//
//   const std::int64_t port = TRY(settings.Get<&AllSetting::SubPort>());
//   TRY(settings.SetInt(KeyOf(&AllSetting::SubPort), port + 1));
//
// What no page shows has other keys, which are constants (setting_keys.h).
//
// Thread-safe. Nothing is cached, so a change takes effect at the next call. Secrets are encrypted and
// decrypted here. Setters submit a write of their own; inside a write, use the SetAll that takes the Write.
#pragma once

#include <map>
#include <optional>

#include "base/process/environment.h"
#include "base/secrets/sealing.h"
#include "base/time/time_zone.h"
#include "model/panel/all_setting.h"
#include "store/writer.h"

namespace store {

class Settings {
 public:
  Settings(db::Database& database, Writer& writer, const Codec& codec, const Environment& environment);

  // Returns the stored value, else the default. Fails if there is neither.
  Result<std::string> GetString(const std::string& key) const;

  // An empty value stands for the default. Fails if the value is not a boolean.
  Result<bool> GetBool(const std::string& key) const;

  // An empty value stands for the default. Fails if the value is not an integer.
  Result<std::int64_t> GetInt(const std::string& key) const;

  // Calls GetBool, GetInt or GetString with the key of a member of AllSetting.
  template <auto member>
  Result<typename MemberOf<member>::Type> Get() const {
    using Type = typename MemberOf<member>::Type;
    static const std::string key = KeyOf(member);
    if constexpr (std::is_same_v<Type, bool>) return GetBool(key);
    else if constexpr (std::is_same_v<Type, std::int64_t>) return GetInt(key);
    else return GetString(key);
  }

  // Returns the stored value, or nullopt if there is no row. Ignores the default.
  Result<std::optional<std::string>> GetStored(const std::string& key) const;
  Result<std::optional<std::string>> GetStored(db::Handle& handle, const std::string& key) const;

  // Whether a non-blank value is stored. True also for a secret that can't be decrypted.
  Result<bool> IsSet(const std::string& key) const;

  Result<void> SetString(const std::string& key, const std::string& value);
  Result<void> SetBool(const std::string& key, bool value);
  Result<void> SetInt(const std::string& key, std::int64_t value);

  using Texts = std::map<std::string, std::string>;

  // Stores the values in one transaction, together with what `more` writes.
  Result<void> SetAll(const Texts& values, const std::function<Result<void>(Write&)>& more = {});
  Result<void> SetAll(Write& write, const Texts& values) const;

  // Compare-and-swap: stores `value` only if GetStored would return `expected`, and returns whether it did.
  // To change part of a value, read it, edit it, and start over if this returns false.
  Result<bool> Replace(const std::string& key, const std::optional<std::string>& expected,
                       const std::string& value);

  // Reads all settings at once. One that can't be parsed or decrypted gets its default, with a warning in the
  // log.
  Result<AllSetting> GetAllSetting() const { return read(database_, AllSetting::Fields()); }

  // Like GetAllSetting, but reads only these. The others have the defaults of AllSetting.
  //   GetSome<&AllSetting::SubDomain, &AllSetting::SubPort>(snapshot)
  template <auto... members>
  Result<AllSetting> GetSome(db::Handle& handle) const {
    static const Field fields[] = {FieldOf(members)...};
    return read(handle, fields);
  }

  // Never returns "": an empty value stands for the default.
  Result<std::string> GetXrayOutboundTestUrl() const;

  // Validates and normalizes the URL before storing it. "" stores the default.
  Result<void> SetXrayOutboundTestUrl(const std::string& url);

  // Restores the defaults of the panel's address, domain, port and base path and of the subscription server's
  // address, for operators who have locked themselves out.
  Result<void> ResetSettings();

  // The result begins and ends with "/".
  Result<std::string> GetBasePath() const;

  // Returns the port that the panel listens on: TOLVI_PORT if it is set, else the setting.
  Result<std::int64_t> GetWebPort() const;

  // Returns what GetWebPort would return if `settings` were stored.
  std::int64_t PanelPort(const AllSetting& settings) const { return port_ ? port_ : settings.WebPort; }

  // Returns this panel's GUID. The first call stores it, so don't call it inside a write.
  Result<std::string> GetPanelGuid();

  // Returns the HWID that the panel sends when it fetches external subscriptions, or "" if it can't be
  // stored. The first call stores it, so don't call it inside a write.
  std::string ExternalSubscriptionHwid();

  // An unknown zone falls back to the default zone, and then to UTC.
  Result<TimeZone> GetTimeLocation() const;

  // Returns a URL that is safe in a link: a missing scheme becomes "https://", and a script URL becomes "".
  Result<std::string> GetSubSupportUrl() const;

  // Returns a URL that is safe in a link, as GetSubSupportUrl does.
  Result<std::string> GetSubProfileUrl() const;

  Result<std::string> GetExternalSubUserAgent() const;
  Result<std::string> GetXrayConfigTemplate() const;

  // Returns the origin of subscription URLs, such as "https://example.org:2096". `host` is the request's
  // host, which is used if no subscription domain is set. `scheme` is that by which the reader was
  // served: after "http", the URL has no TLS, either, even if there is a certificate.
  Result<std::string> BuildSubURIBase(const std::string& host, std::string_view scheme = "https") const;

  // Returns the current settings with which the pages fill in their forms. `host` is the request's host.
  Result<json::object> GetDefaultSettings(const std::string& host) const;

  // Returns the default of every field of AllSetting that is not a secret.
  Texts GetFactoryDefaults() const;

 private:
  Result<AllSetting> read(db::Handle& handle, std::span<const Field> fields) const;
  Result<std::string> getFilled(const std::string& key) const;
  Result<std::string> seal(const std::string& key, const std::string& value) const;
  Result<std::string> open(const std::string& key, const std::string& stored) const;
  Result<std::string> drawOnce(const std::string& key, const std::string& fresh);

  db::Database& database_;
  Writer& writer_;
  const Codec& codec_;
  const Texts defaults_;
  std::int64_t port_ = 0;  // from TOLVI_PORT; 0 if it isn't set
};

}  // namespace store
