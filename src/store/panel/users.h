// The users who may log in to the panel: the first one of a new panel, their credentials, and the checks of a
// login. Thread-safe.
#pragma once

#include <functional>
#include <optional>

#include "model/panel/users.h"
#include "net/ldap.h"
#include "store/panel/settings.h"
#include "store/writer.h"

namespace store {

inline constexpr ErrorKind InvalidCredentials;  // "invalid credentials"
inline constexpr ErrorKind InvalidTwoFactorCode;  // "invalid 2fa code"

class Users {
 public:
  // Whether the directory takes the name and password, such as net::CheckLogin.
  using LdapLogin = std::function<Result<bool>(const Context& context, const net::LdapServer& server,
                                               const std::string& name, const std::string& password)>;

  Users(db::Database& database, Writer& writer, const Settings& settings, Clock clock, LdapLogin ldapLogin)
      : database_(database),
        writer_(writer),
        settings_(settings),
        clock_(std::move(clock)),
        ldapLogin_(std::move(ldapLogin)) {}

  Result<User> GetFirstUser();  // db::NotFound when there is none
  Result<User> GetUser(std::int64_t id);  // the same

  // Fails as InvalidCredentials or InvalidTwoFactorCode, or because something can't be read.
  Result<User> CheckUser(const Context& context, const std::string& name, const std::string& password,
                         const std::string& code);

  // Passes while two-factor login is off.
  Result<void> VerifyTwoFactorCode(const std::string& code);

  // New credentials end the user's sessions and turn two-factor login off.
  Result<void> UpdateUser(std::int64_t id, const std::string& name, const std::string& password);

  Result<void> BumpLoginEpoch();  // ends every session

 private:
  Result<bool> passwordFits(const Context& context, const User& user, const std::string& password);
  Result<bool> codeFits(const std::string& code);

  db::Database& database_;
  Writer& writer_;
  const Settings& settings_;
  const Clock clock_;
  const LdapLogin ldapLogin_;
};

// The directory that the settings name.
net::LdapServer LdapServerOf(const AllSetting& settings);

// The user of a new panel.
struct FirstUser {
  std::string Username;
  std::string Password;  // to be shown once and logged nowhere; only its hash is stored
};

// Makes a user with a random name and password when there is none.
Result<std::optional<FirstUser>> EnsureFirstUser(Write& write);

}  // namespace store
