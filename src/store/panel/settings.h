// The panel's settings: texts by key, with a default for each.
//
//   const std::int64_t port = TRY(settings.Get<&AllSetting::SubPort>());
//
// Every call reads the database, so a change counts at the next use. Secrets are sealed and opened here. Any
// thread may use it. Changes go through the writer; inside a write use those that take it.
#pragma once

#include <map>
#include <optional>

#include "base/environment.h"
#include "base/sealing.h"
#include "base/time_zone.h"
#include "model/panel/all_setting.h"
#include "store/writer.h"

namespace store {

class Settings {
 public:
  Settings(db::Database& database, Writer& writer, const Codec& codec, const Environment& environment);

  // The stored text, else the default. Fails with "key <KEY> not in defaultValueMap" when there is neither.
  Result<std::string> GetString(const std::string& key) const;

  // An empty text counts as none here. Any other that is no flag or number fails.
  Result<bool> GetBool(const std::string& key) const;
  Result<std::int64_t> GetInt(const std::string& key) const;

  template <auto member>
  Result<typename MemberOf<member>::Type> Get() const {
    using Type = typename MemberOf<member>::Type;
    const std::string key = keyOf(&MemberOf<member>::Get);
    if constexpr (std::is_same_v<Type, bool>) return GetBool(key);
    else if constexpr (std::is_same_v<Type, std::int64_t>) return GetInt(key);
    else return GetString(key);
  }

  // Without the default: nothing when there is no row.
  Result<std::optional<std::string>> GetStored(const std::string& key) const;

  // Whether something is stored, also a secret that can't be opened.
  Result<bool> IsSet(const std::string& key) const;

  Result<void> SetString(const std::string& key, const std::string& value);
  Result<void> SetBool(const std::string& key, bool value);
  Result<void> SetInt(const std::string& key, std::int64_t value);

  using Texts = std::map<std::string, std::string>;
  Result<void> SetAll(const Texts& values);  // in one transaction
  Result<void> SetAll(Write& write, const Texts& values) const;

  // Writes only while GetStored answers the expected text; answers whether it did. Who changes a part of a
  // text reads it, edits it, and begins again when this answers false.
  Result<bool> Replace(const std::string& key, const std::optional<std::string>& expected,
                       const std::string& value);

  // All at once. What can't be read has its default, and a warning in the log.
  Result<AllSetting> GetAllSetting() const;

  // Never empty: "" stands for the default here. An address to store is checked and normalised first.
  Result<std::string> GetXrayOutboundTestUrl() const;
  Result<void> SetXrayOutboundTestUrl(const std::string& url);

  // Takes the panel back to its first address and path, for operators who locked themselves out.
  Result<void> ResetSettings();

  // What needs more than its row.
  Result<std::string> GetBasePath() const;  // begins and ends with "/"
  Result<std::int64_t> GetWebPort() const;  // TOLVI_PORT wins
  std::int64_t PanelPort(const AllSetting& settings) const { return port_ ? port_ : settings.WebPort; }
  Result<std::string> GetPanelGuid();  // drawn and stored at the first call
  Result<std::string> GetSecret();  // signs the login cookie; drawn and stored at the first call
  std::string ExternalSubscriptionHwid();  // the same; "" when it can't be stored
  Result<TimeZone> GetTimeLocation() const;
  Result<std::string> GetSubSupportUrl() const;  // safe in a link, like the next
  Result<std::string> GetSubProfileUrl() const;
  Result<std::string> GetSubProfileMode() const;  // "none", "builtin" or "custom"
  Result<std::string> GetExternalSubUserAgent() const;
  Result<std::string> GetXrayConfigTemplate() const;

  // Where subscriptions are reached, such as "https://example.org:2096". The host is that of the request.
  Result<std::string> BuildSubURIBase(const std::string& host) const;

  // With what the pages preset their forms.
  Result<json::object> GetDefaultSettings(const std::string& host) const;
  Texts GetFactoryDefaults() const;

 private:
  static std::string keyOf(Member (*member)(const void*));

  Result<std::string> getFilled(const std::string& key) const;
  Result<std::string> seal(const std::string& key, const std::string& value) const;
  Result<std::string> open(const std::string& key, const std::string& stored) const;
  Result<std::string> drawOnce(const std::string& key, const std::string& fresh);

  db::Database& database_;
  Writer& writer_;
  const Codec& codec_;
  const Texts defaults_;
  std::int64_t port_ = 0;  // of TOLVI_PORT
};

}  // namespace store
