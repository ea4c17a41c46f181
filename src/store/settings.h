// The panel's settings: texts by key, with a default for each.
//
//   const std::int64_t port = TRY(settings.Get<&AllSetting::WebPort>());
//
// Every call reads the database, so a change counts at the next use. Secrets are sealed and opened here. Any
// thread may use it.
#pragma once

#include "base/sealing.h"
#include "base/time_zone.h"
#include "db/database.h"
#include "model/all_setting.h"

namespace store {

class Settings {
 public:
  Settings(db::Database& database, const Codec& codec, const Environment& environment);

  // The stored text, else the default. Fails with "key <KEY> not in defaultValueMap" when there is neither.
  Result<std::string> GetString(const std::string& key) const;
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

  Result<void> SetString(const std::string& key, const std::string& value);
  Result<void> SetBool(const std::string& key, bool value);
  Result<void> SetInt(const std::string& key, std::int64_t value);
  Result<void> SetAll(const std::map<std::string, std::string>& values);  // in one transaction

  // Writes only while the row still holds the expected text (absent: while there is none); answers whether it
  // did.
  Result<bool> Replace(const std::string& key, const std::optional<std::string>& expected,
                       const std::string& value);

  // What needs more than its row.
  Result<std::string> GetBasePath() const;  // begins and ends with "/"
  Result<std::string> GetPanelGuid();  // drawn and stored at the first call
  Result<std::string> GetSecret();  // signs the login cookie; drawn and stored at the first call
  Result<std::int64_t> GetWebPort() const;  // TOLVI_PORT wins
  Result<TimeZone> GetTimeLocation() const;
  Result<std::string> GetSubSupportUrl() const;
  Result<std::string> GetSubProfileUrl() const;
  Result<std::string> GetSubProfileMode() const;
  Result<std::string> GetExternalSubUserAgent() const;
  Result<std::string> GetXrayConfigTemplate() const;

  Result<AllSetting> GetAllSetting() const;

 private:
  static std::string keyOf(Member (*member)(const void*));

  db::Database& database_;
  const Codec& codec_;
  const Environment& environment_;
};

}  // namespace store
