/*
 * Checks logins and changes the credentials of the panel's user. CheckUser finds the user, lets
 * passwordFits try the stored hash and then LDAP, and if two-factor login is on, hands the code to
 * useCode. That limits guesses through codes_ and asks isFirstUse whether the code has been used
 * before. UpdateUser replaces name and password, ends two-factor login and removes other users,
 * all in one write.
 */
#include "store/panel/users.h"

#include <semaphore>
#include <thread>

#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "base/random.h"
#include "base/secrets/totp.h"
#include "base/text/text.h"
#include "db/record.h"
#include "store/panel/lead.h"

namespace store {
namespace {

// The response to a login doesn't say why it failed, so the log must.
template <class T>
Result<T> logged(const char* step, Result<T> result) {
  logger::WarnIfFailed(result, "{}", step);
  return result;
}

// A flood of logins must leave processors to the clients' connections and to known browsers.
bool checkPassword(const std::string& password, const std::string& hash, Users::Browser browser) {
  if (browser == Users::Browser::Known) return CheckPassword(password, hash);
  // Allows half the processors, but at least one: 8 give 4, and 1 gives 1, as does the 0 that
  // hardware_concurrency returns if it can't tell. The semaphore is static, so all calls share it.
  static std::counting_semaphore<> processors(std::max(std::thread::hardware_concurrency() / 2, 1U));
  processors.acquire();
  const bool fits = CheckPassword(password, hash);
  processors.release();
  return fits;
}

// No page makes a second user, or shows one. Whoever had the database for a while may have put himself into
// it.
Result<void> removeOthers(Write& write, std::int64_t id) {
  // Comes before the deletion, so that no inbound is left with the id of a user who is gone.
  TRY(write.Execute("UPDATE inbounds SET user_id = ? WHERE user_id <> ?", id, id));
  const auto removed = TRY(write.Execute("DELETE FROM users WHERE id <> ?", id));
  if (removed) logger::Warning("the new password has removed {} more who could log in", removed);
  return {};
}

// All refusals carry InvalidTwoFactorCode, by which CheckUser recognizes them and gives one answer
// for all. VerifyTwoFactorCode passes on the specific text.
tl::unexpected<Error> refusal(const char* rule, const char* text) {
  return FailAt({"twoFactorCode", rule}, Error{text, {&InvalidTwoFactorCode}});
}

}  // namespace

Result<User> Users::GetFirstUser() { return db::First<User>(database_, "ORDER BY id"); }

Result<User> Users::GetUser(std::int64_t id) { return db::First<User>(database_, "WHERE id = ?", id); }

Result<User> Users::CheckUser(const Context& context, const std::string& name, const std::string& password,
                              const std::string& code, Browser browser) {
  // For an unknown name the first user's password is checked, so that the time doesn't tell which names
  // exist.
  const std::string meant = AsMeant(name);  // phones add a blank
  // Sorts instead of filtering, so there is a row even if no name matches. With the users ann (id
  // 1) and bob (id 2), "bob" finds bob and "eve" finds ann, which isKnown then tells apart.
  auto user =
      db::First<User>(database_, "ORDER BY (username = ?) DESC, (username = ?) DESC, id", name, meant);
  if (!user && !user.error().Is(db::NotFound)) return logged("check user err", user);
  const bool isKnown = user && (user->Username == name || user->Username == meant);
  // passwordFits sends this name to the LDAP server, which must be asked about the name typed, not
  // the first user's.
  if (user && !isKnown) user->Username = name;
  // isKnown comes last, since testing it earlier would skip the password check for unknown names.
  if (!user || !TRY(logged("check user err", passwordFits(context, *user, password, browser))) || !isKnown)
    return FailAs(InvalidCredentials, "invalid credentials");

  if (!TRY(logged("check two factor err", settings_.Get<&AllSetting::TwoFactorEnable>()))) return user;
  // Known browsers have a place of their own, so that wrong codes from elsewhere don't lock them
  // out.
  const char* place = browser == Browser::Known ? "login from a known browser" : "login";
  const auto used = logged("check two factor err", useCode(place, code));
  if (used) return user;
  if (!used.error().Is(InvalidTwoFactorCode)) return tl::unexpected(used.error());
  return FailAs(InvalidTwoFactorCode, "invalid 2fa code");
}

Result<bool> Users::passwordFits(const Context& context, const User& user, const std::string& password,
                                 Browser browser) {
  // Many LDAP servers take a bind with an empty password for an anonymous one and accept it, so it
  // must not get that far.
  if (password.empty()) return false;
  if (checkPassword(password, user.Password, browser)) return true;
  const auto settings = settings_.GetAllSetting();
  // The guess has been answered, so it must count.
  if (!settings) return FailAs(InvalidCredentials, "{}", settings.error().Text);
  if (!settings->LdapEnable || !ldapLogin_) return false;
  const auto accepted = ldapLogin_(context, LdapServerOf(*settings), user.Username, password);
  logger::WarnIfFailed(accepted, "LDAP login");
  return accepted.value_or(false);
}

Result<void> Users::VerifyTwoFactorCode(const std::string& code) {
  if (!TRY(settings_.Get<&AllSetting::TwoFactorEnable>())) return {};
  return useCode("settings", code);
}

Result<void> Users::useCode(const char* place, const std::string& code) {
  const std::string secret = TRY(settings_.Get<&AllSetting::TwoFactorToken>());
  const auto wrong = refusal("", "invalid two factor code\n");
  const std::string typed = Trim(code);
  // Returns before Allow is asked, so a login without a code doesn't use up a guess.
  if (typed.empty()) return wrong;

  constexpr const char* anyone = "";  // a thief may use many addresses
  if (!codes_.Allow(anyone, place).IsAllowed)
    return refusal("blocked", "too many wrong two-factor codes; try again in 15 minutes");
  const auto number = CheckTotp(secret, typed, clock_());
  if (!number) return wrong;
  // The mark is made from the secret and the number that CheckTotp returned, so the code itself
  // isn't stored, and marks made with an earlier secret don't match those of a new one.
  if (!isFirstUse(Sha256Hex(fmt::format("{} {}", secret, *number)).substr(0, 16))) {
    codes_.Forgive(anyone, place);
    return refusal("used", "this two-factor code has been used already; wait for the next one");
  }
  codes_.RegisterSuccess(anyone, place);
  return {};
}

// Who can't store anything, as the disk is full, must still be let in to mend that.
bool Users::isFirstUse(const std::string& mark) {
  constexpr const char* key = "twoFactorUsedCodes";
  constexpr std::size_t kept = 5;  // more than are valid at the same time
  // Looks for the mark and adds it in the same write, so that two logins with the same code don't
  // both find it unused.
  const auto isFirst = writer_.Run([&](Write& write) -> Result<bool> {
    std::vector<std::string> marks = Split(TRY(settings_.GetString(key)), ',');
    if (std::ranges::find(marks, mark) != marks.end()) return false;
    marks.push_back(mark);
    // The oldest mark is at the front: a sixth one pushes out the first.
    if (marks.size() > kept) marks.erase(marks.begin());
    TRY(settings_.SetAll(write, {{key, Join(marks, ",")}}));
    return true;
  });
  logger::WarnIfFailed(isFirst, "a used two-factor code can't be stored");
  return isFirst.value_or(true);
}

Result<void> Users::UpdateUser(std::int64_t id, const std::string& name, const std::string& password) {
  const std::string bareName = AsMeant(name);
  if (bareName.empty()) return FailAt({"newUsername", "required"}, "the user name is empty");
  // Hashing is slow on purpose, so it is done before the write begins.
  const std::string hash = TRY(HashPassword(password));
  return writer_.Run([&](Write& write) -> Result<void> {
    if (TRY(settings_.Get<&AllSetting::TwoFactorEnable>())) TRY(EndTwoFactor(write));
    const char* sql =
        "UPDATE users SET username = ?, password = ?, login_epoch = login_epoch + 1 WHERE id = ?";
    // Must fail for an unknown id before removeOthers runs, which would delete every user if none
    // had this id.
    if (TRY(write.Execute(sql, bareName, hash, id)) == 0) return FailAs(db::NotFound, "record not found");
    TRY(AddSecret(write));
    return removeOthers(write, id);
  });
}

// Takes the caller's write, so that the switch and the secret change together with whatever else
// it stores.
Result<void> Users::EndTwoFactor(Write& write) {
  return settings_.SetAll(
      write, {{KeyOf(&AllSetting::TwoFactorEnable), "false"}, {KeyOf(&AllSetting::TwoFactorToken), ""}});
}

Result<void> Users::BumpLoginEpoch() {
  return writer_.Run([](Write& write) -> Result<void> {
    return write.Execute("UPDATE users SET login_epoch = login_epoch + 1");
  });
}

Result<bool> HasOtherUsers(db::Handle& handle) {
  return TRY(handle.Query<std::int64_t>("SELECT id FROM users LIMIT 2")).size() > 1;
}

net::LdapServer LdapServerOf(const AllSetting& settings) {
  return {.Host = settings.LdapHost,
          .Port = settings.LdapPort,
          .UseTLS = settings.LdapUseTLS,
          .InsecureSkipVerify = settings.LdapInsecureSkipVerify,
          .BindDN = settings.LdapBindDN,
          .Password = settings.LdapPassword,
          .BaseDN = settings.LdapBaseDN,
          .UserFilter = settings.LdapUserFilter,
          .UserAttr = settings.LdapUserAttr};
}

// Does nothing if there is a user. Only the hash is stored, so the returned value is the one place
// where the caller can get the password.
Result<std::optional<FirstUser>> EnsureFirstUser(Write& write) {
  if (!TRY(write.Query<std::int64_t>("SELECT id FROM users LIMIT 1")).empty()) return std::nullopt;
  FirstUser first{RandomText(10), RandomText(16)};
  const std::string hash = TRY(HashPassword(first.Password));
  TRY(db::Insert(write, User{.Username = first.Username, .Password = hash}));
  return first;
}

}  // namespace store
