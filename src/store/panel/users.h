// The users who may log in to the panel: the first one of a new panel, their credentials, and the checks of a
// login. Thread-safe.
#pragma once

#include <functional>
#include <optional>

#include "base/limits/login_limiter.h"
#include "model/panel/users.h"
#include "net/ldap.h"
#include "store/panel/settings.h"
#include "store/writer.h"

namespace store {

inline constexpr ErrorKind InvalidCredentials;  // "invalid credentials"
inline constexpr ErrorKind InvalidTwoFactorCode;  // "invalid 2fa code"

class Users {
 public:
  // Returns whether the LDAP server accepts the name and password; net::CheckLogin is such a function.
  using LdapLogin = std::function<Result<bool>(const Context& context, const net::LdapServer& server,
                                               const std::string& name, const std::string& password)>;

  Users(db::Database& database, Writer& writer, const Settings& settings, Clock clock, LdapLogin ldapLogin)
      : database_(database),
        writer_(writer),
        settings_(settings),
        clock_(std::move(clock)),
        ldapLogin_(std::move(ldapLogin)),
        codes_(clock_) {}

  // Returns the user with the lowest id. Fails with db::NotFound if there is none.
  Result<User> GetFirstUser();

  // Fails with db::NotFound if there is no such user.
  Result<User> GetUser(std::int64_t id);

  // Whether somebody has logged in with this browser before.
  enum class Browser { Unknown, Known };

  // Checks a login: the password against the stored hash or, if enabled, LDAP, and then the two-factor code
  // if that is enabled. Fails with InvalidCredentials, InvalidTwoFactorCode or a database error. Takes as
  // long for a name that doesn't exist. Five wrong codes behind right passwords, within five minutes, block
  // further ones for 15 minutes.
  //
  // Strangers who know the password, or flood the login, don't keep known browsers out: those are blocked
  // only by their own wrong codes, and never wait for a processor. So call this for only a few of them at a
  // time.
  Result<User> CheckUser(const Context& context, const std::string& name, const std::string& password,
                         const std::string& code, Browser browser = Browser::Unknown);

  // Checks the two-factor code of a user who is logged in. Succeeds for any code while two-factor login is
  // disabled. Five wrong codes within five minutes, from all callers together, block further ones for 15
  // minutes, but no login. A code that was used, also for a login, is wrong.
  Result<void> VerifyTwoFactorCode(const std::string& code);

  // Changes the credentials, ends all sessions and disables two-factor login. Removes all other users, whose
  // inbounds become this one's. The name loses the white space around it, which nobody would type at a login.
  // Fails with db::NotFound if there is no such user.
  Result<void> UpdateUser(std::int64_t id, const std::string& name, const std::string& password);

  // Turns two-factor login off, so that whoever has lost his second factor gets in.
  Result<void> EndTwoFactor(Write& write);

  // Ends the sessions of all users.
  Result<void> BumpLoginEpoch();

 private:
  Result<bool> passwordFits(const Context& context, const User& user, const std::string& password,
                            Browser browser);

  // Checks a two-factor code and uses it up. Fails with InvalidTwoFactorCode. Wrong codes block others only
  // at the same place.
  Result<void> useCode(const char* place, const std::string& code);
  bool isFirstUse(const std::string& mark);

  db::Database& database_;
  Writer& writer_;
  const Settings& settings_;
  const Clock clock_;
  const LdapLogin ldapLogin_;
  LoginLimiter codes_;
};

// Whether more than one can log in. No page makes a second user, but a restored backup may bring some along.
Result<bool> HasOtherUsers(db::Handle& handle);

// Returns the LDAP server that the settings configure.
net::LdapServer LdapServerOf(const AllSetting& settings);

// The generated credentials of a new panel.
struct FirstUser {
  std::string Username;
  std::string Password;  // to be shown once and logged nowhere; only its hash is stored
};

// If there is no user, creates one with a random name and password and returns them. Otherwise returns
// nullopt.
Result<std::optional<FirstUser>> EnsureFirstUser(Write& write);

}  // namespace store
