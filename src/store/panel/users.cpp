#include "store/panel/users.h"

#include <semaphore>

#include "base/hash.h"
#include "base/logger.h"
#include "base/random.h"
#include "base/text.h"
#include "base/totp.h"
#include "db/record.h"

namespace store {
namespace {

// The response to a login doesn't say why it failed, so the log must.
template <class T>
Result<T> logged(const char* step, Result<T> result) {
  if (!result) logger::Warning("{}: {}", step, result.error().Text);
  return result;
}

std::chrono::nanoseconds processorTime() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

std::chrono::nanoseconds measurePasswordCheck() {
  const auto begun = processorTime();
  CheckPassword("", "$2a$10$......................");
  return processorTime() - begun;
}

// Waits for as long as a password check takes, so that the time doesn't tell which names exist. The login
// limiter doesn't stop a flood of names. Real checks would let it take all processors, and waits without a
// limit all workers, so those beyond the limit are answered at once.
void waitAsIfChecking(const Context& context) {
  static const auto usual = measurePasswordCheck();
  static std::counting_semaphore<> places(16);
  if (!places.try_acquire()) return;
  context.Sleep(std::chrono::ceil<std::chrono::milliseconds>(usual));
  places.release();
}

}  // namespace

Result<User> Users::GetFirstUser() { return db::First<User>(database_, "ORDER BY id"); }

Result<User> Users::GetUser(std::int64_t id) { return db::First<User>(database_, "WHERE id = ?", id); }

Result<User> Users::CheckUser(const Context& context, const std::string& name, const std::string& password,
                              const std::string& code) {
  const auto user = db::First<User>(database_, "WHERE username = ? ORDER BY id", name);
  if (!user && !user.error().Is(db::NotFound)) return logged("check user err", user);
  if (!user) waitAsIfChecking(context);
  if (!user || !TRY(logged("check user err", passwordFits(context, *user, password))))
    return FailAs(InvalidCredentials, "invalid credentials");

  if (!TRY(logged("check two factor err", settings_.Get<&AllSetting::TwoFactorEnable>()))) return user;
  if (!TRY(logged("check two factor token err", codeFits(code))))
    return FailAs(InvalidTwoFactorCode, "invalid 2fa code");
  return user;
}

Result<bool> Users::passwordFits(const Context& context, const User& user, const std::string& password) {
  if (password.empty()) return false;
  if (CheckPassword(password, user.Password)) return true;
  const auto settings = settings_.GetAllSetting();
  // The guess has been answered, so it must count.
  if (!settings) return FailAs(InvalidCredentials, "{}", settings.error().Text);
  if (!settings->LdapEnable || !ldapLogin_) return false;
  const auto accepted = ldapLogin_(context, LdapServerOf(*settings), user.Username, password);
  if (!accepted) logger::Warning("LDAP login: {}", accepted.error().Text);
  return accepted.value_or(false);
}

Result<bool> Users::codeFits(const std::string& code) {
  const std::string secret = TRY(settings_.Get<&AllSetting::TwoFactorToken>());
  return CheckTotp(secret, Trim(code), clock_());
}

Result<void> Users::VerifyTwoFactorCode(const std::string& code) {
  if (!TRY(settings_.Get<&AllSetting::TwoFactorEnable>())) return {};
  const bool fits = TRY(codeFits(code));
  constexpr const char* anyone = "";  // a thief may use a stolen session from many addresses
  if (!Trim(code).empty() && !codeLimiter_.Allow(anyone, anyone).IsAllowed)
    return Fail("too many wrong two-factor codes; try again in 15 minutes");
  if (!fits) return Fail("invalid two factor code\n");
  codeLimiter_.RegisterSuccess(anyone, anyone);
  return {};
}

Result<void> Users::UpdateUser(std::int64_t id, const std::string& name, const std::string& password) {
  const std::string hash = TRY(HashPassword(password));
  return writer_.Run([&](Write& write) -> Result<void> {
    if (TRY(settings_.Get<&AllSetting::TwoFactorEnable>()))
      TRY(settings_.SetAll(write, {{"twoFactorEnable", "false"}, {"twoFactorToken", ""}}));
    const char* sql =
        "UPDATE users SET username = ?, password = ?, login_epoch = login_epoch + 1 WHERE id = ?";
    if (TRY(write.Execute(sql, name, hash, id)) == 0) return FailAs(db::NotFound, "record not found");
    return {};
  });
}

Result<void> Users::BumpLoginEpoch() {
  return writer_.Run([](Write& write) -> Result<void> {
    TRY(write.Execute("UPDATE users SET login_epoch = login_epoch + 1"));
    return {};
  });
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

Result<std::optional<FirstUser>> EnsureFirstUser(Write& write) {
  if (!TRY(write.Query<std::int64_t>("SELECT id FROM users LIMIT 1")).empty()) return std::nullopt;
  FirstUser first{RandomText(10), RandomText(16)};
  const std::string hash = TRY(HashPassword(first.Password));
  TRY(db::Insert(write, User{.Username = first.Username, .Password = hash}));
  return first;
}

}  // namespace store
