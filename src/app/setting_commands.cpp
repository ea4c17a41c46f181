/*
 * Carries out the commands "setting" and "cert" on the stored settings, the user and the API
 * tokens. "setting" checks its flags before it opens the storage, makes all its changes in one
 * AllOrNothing, and collects its answer in Services meanwhile. The answer is printed only after
 * that has succeeded, and a new token is deleted again if the printing fails. "cert" either stores
 * the two file names together or shows them. A running panel takes the changes over when it
 * reloads.
 */
#include <csignal>
#include <cstring>
#include <filesystem>

#include <unistd.h>

#include "api/frame/callers.h"
#include "app/commands.h"
#include "app/maintenance.h"
#include "base/encoding/hash.h"
#include "base/text/text.h"
#include "db/record.h"
#include "host/first_login.h"
#include "store/panel/setting_keys.h"
#include "wiring/access.h"

namespace app {
namespace {

constexpr const char* reloadHint =
    "A running panel uses it after \"systemctl reload tolvi\" or a SIGHUP; its clients stay connected.\n";

// Turns "a, b, c" into "a, b or c". Needs at least two scopes: with a single one rfind finds no
// comma, and replace throws.
std::string tokenScopes() {
  std::vector<std::string> names;
  for (const auto& [name, scope] : api::AllScopes()) names.emplace_back(name);
  std::string text = Join(names, ", ");
  return text.replace(text.rfind(", "), 2, " or ");
}

// A flag whose name is also the JSON name of a setting is stored by apply and printed by show
// without further code. The others are handled by name, so a new one needs a line in apply or
// useTokens.
constexpr Flag settingFlags[] = {
    {"show", nullptr, "show these settings and the user's name"},
    {"reset", nullptr, "take the panel back to its first address, port and path"},
    {"username", "NAME", "the user's new name, together with -password"},
    {"password", "TEXT", "the user's password; a new one ends two-factor login and all sessions"},
    {"resetTwoFactor", nullptr, "turn two-factor login off"},
    {"webListen", "ADDRESS", "where the panel listens; \"\" for every address"},
    {"webPort", "PORT", "the panel's port"},
    {"webBasePath", "PATH", "the path in front of all the panel's pages"},
    {"webDomain", "NAME", "the only name under which the panel answers"},
    {"subPort", "PORT", "the port of the subscriptions"},
    {"timeLocation", "ZONE", "the panel's time zone, such as Europe/Berlin"},
    {"tgBotEnable", nullptr, "turn the Telegram bot on; =false turns it off"},
    {"tgBotToken", "TOKEN", "the Telegram bot's token"},
    {"tgBotChatId", "IDS", "the chats of the bot's admins, separated by commas"},
    {"tgRunTime", "SCHEDULE", "when the bot reports"},
    {"listTokens", nullptr, "list the API tokens"},
    {"createToken", "NAME", "make an API token and show it this once"},
    {"tokenScope", "SCOPE", "what the new token may do: ", tokenScopes},
    {"deleteToken", "ID", "delete an API token"},
};

// Returns the flags that are the keys of settings.
std::vector<const char*> settingKeys() {
  // Keeps the order of settingFlags, which is thus the order in which show prints.
  std::vector<const char*> keys;
  for (const Flag& flag : settingFlags)
    if (std::ranges::count(AllSetting::Fields(), std::string_view(flag.Name), &Field::Json))
      keys.push_back(flag.Name);
  return keys;
}

// A port that the running panel holds can't be tried, and one that this user may not open either: the service
// may be allowed to.
store::SettingsPage::Hooks besideRunningPanel(const Environment& environment) {
  // The hook keeps a reference to the environment, which must outlive it. For port 443 and a user
  // other than root it answers true without a search through /proc.
  return {.HoldsPort = [&environment](std::int64_t port) {
    return (port < 1024 && geteuid() != 0) || RunningPanelHolds(environment, port);
  }};
}

// What one run of a command works with. It is tied to the storage it was made with: inside
// AllOrNothing that is the part whose changes are kept or dropped together.
struct Services {
  explicit Services(wiring::Storage& storage)
      : Storage(storage), Access(storage, besideRunningPanel(storage.Environment)) {}

  wiring::Storage& Storage;
  wiring::Access Access;

  // Shown once everything is stored. Scripts find a new token in the first line.
  std::string Told;
  // Kept apart from Told and put behind it, so that a remark made before the token exists can't
  // take the first line.
  std::string Remarks;
  // Empty as long as no token was made, which tells the function tell that there is nothing to
  // take back.
  std::string NewToken;  // its id
};

// The panel's port may come from the environment in place of the settings.
Result<bool> isPortOverridden(const store::Settings& settings) {
  // Compares the stored port with the one in effect. If TOLVI_PORT names the very port that is
  // stored, this is false.
  return TRY(settings.Get<&AllSetting::WebPort>()) != TRY(settings.GetWebPort());
}

Result<void> show(Services& panel) {
  const auto user = panel.Access.Users.GetFirstUser();
  // A database without a user is no failure here and shows "(none)"; other errors end the command.
  if (!user && !user.error().Is(db::NotFound)) return tl::unexpected(user.error());
  panel.Told += fmt::format("username: {}\n", user ? user->Username : "(none)");
  for (const char* key : settingKeys()) {
    const store::Settings& settings = panel.Storage.Settings;
    const bool secret = store::PlaceOfSecret(key).has_value();  // never opened: its key may be missing
    // Of a secret this tells only whether it is set.
    std::string text = !secret ? TRY(settings.GetString(key)) : TRY(settings.IsSet(key)) ? "(set)" : "";
    if (key == std::string_view("webPort") && TRY(isPortOverridden(settings)))
      text = fmt::format("{} (from TOLVI_PORT)", TRY(settings.GetWebPort()));
    panel.Told += fmt::format("{}: {}\n", key, text);
  }
  return {};
}

// What was not asked for is only warned of.
Result<void> warnOfFaults(store::SettingsPage& page) {
  // Goes to standard error, so that scripts which read the settings or a token from standard
  // output don't meet it.
  for (const Issue& fault : TRY(page.FindFaults()))
    fmt::print(stderr, "Warning, {}: {}\n", fault.Field, fault.Message);
  return {};
}

Result<void> changeUser(Services& panel, const Flags& flags) {
  // Makes sure that there is a user to change, so the next line finds one in a new database too.
  TRY(panel.Storage.Writer.Run(store::EnsureFirstUser));
  const User user = TRY(panel.Access.Users.GetFirstUser());
  // With -password alone the user keeps the present name.
  const std::string name = flags.Has("username") ? AsMeant(flags.Text("username")) : user.Username;
  // A script may set the login each night. That must not log anybody out.
  if (name == user.Username && CheckPassword(flags.Text("password"), user.Password)) {
    panel.Remarks += fmt::format("The user {} has this password already; nothing has changed.\n", name);
    return {};
  }
  // Has to be read before UpdateUser: a new password ends two-factor login, so afterwards the
  // setting couldn't tell whether it had been on.
  const bool hadTwoFactor = TRY(panel.Storage.Settings.Get<&AllSetting::TwoFactorEnable>());
  TRY(panel.Access.Users.UpdateUser(user.Id, name, flags.Text("password")));
  panel.Remarks += fmt::format("The user {} has the new password. All browsers are logged out.\n", name);
  if (hadTwoFactor) panel.Remarks += "Two-factor login is off.\n";
  return {};
}

// Compares ids as text, so "07" doesn't match token 7, and text that is no number gets the same
// error as an unknown id.
Result<void> deleteToken(Services& panel, const std::string& id) {
  for (const ApiTokenView& token : TRY(panel.Access.ApiTokens.List()))
    if (std::to_string(token.Id) == id)
      return panel.Access.ApiTokens.DeleteExpectedScope(token.Id, token.Scope);
  return Fail("no API token has the id {}", id);
}

Result<void> useTokens(Services& panel, const Flags& flags) {
  // Deleting comes first and listing last, so the list shows the tokens as they are after this
  // command.
  if (flags.Has("deleteToken")) TRY(deleteToken(panel, flags.Text("deleteToken")));
  if (flags.Has("createToken")) {
    const auto token =
        TRY(panel.Access.ApiTokens.Create(flags.Text("createToken"), flags.Text("tokenScope"), 0));
    // Told is still empty here, because apply calls show later. That puts the token in the first
    // line, ahead of the list too.
    panel.Told += token.Token + "\n";
    panel.NewToken = std::to_string(token.Id);
  }
  if (!flags.IsOn("listTokens")) return {};
  for (const ApiTokenView& token : TRY(panel.Access.ApiTokens.List()))
    panel.Told += fmt::format("{}\t{}\t{}\t{}\n", token.Id, token.Name, token.Scope,
                              token.Enabled ? "enabled" : "disabled");
  return {};
}

// Finds misuse before the storage is opened, so that a wrong command line changes nothing. The
// later functions rely on it: changeUser gets a password that isn't empty.
Result<void> checkSettings(const Flags& flags) {
  if (flags.Empty()) return FailAs(UsageError, "a flag is needed");
  if (flags.Has("username") && !flags.Has("password")) return FailAs(UsageError, "-username needs -password");
  if (flags.Has("username") && Trim(flags.Text("username")).empty())
    return FailAs(UsageError, "-username is empty");
  if (flags.Has("password") && flags.Text("password").empty())
    return FailAs(UsageError, "-password is empty");
  if (flags.Has("tokenScope") && !flags.Has("createToken"))
    return FailAs(UsageError, "-tokenScope needs -createToken");
  return {};
}

// The order counts. The reset precedes the new values, so "-reset -webPort 8443" ends with port
// 8443. Tokens come before show, which keeps a new one in the first line, and show comes after all
// changes, so it prints the new state. The first step that fails ends the whole, and AllOrNothing
// then keeps none of it.
Result<void> apply(Services& panel, const Flags& flags) {
  store::Settings& settings = panel.Storage.Settings;
  store::Settings::Texts changed;
  // Asks whether the flag was given, not whether it has text: -webListen "" is a change to the
  // empty value.
  for (const char* key : settingKeys())
    if (flags.Has(key)) changed[key] = flags.Text(key);
  if (flags.IsOn("reset")) TRY(settings.ResetSettings());
  if (!changed.empty()) TRY(panel.Access.SettingsPage.ChangeSettings(changed));
  if (flags.Has("password")) TRY(changeUser(panel, flags));
  if (flags.IsOn("resetTwoFactor")) {
    TRY(panel.Storage.Writer.Run(
        [&](store::Write& write) { return panel.Access.Users.EndTwoFactor(write); }));
    panel.Remarks += "Two-factor login is off.\n";
  }
  TRY(useTokens(panel, flags));
  if (flags.IsOn("show")) TRY(show(panel));
  if (flags.IsOn("reset") || !changed.empty()) {
    TRY(warnOfFaults(panel.Access.SettingsPage));
    panel.Remarks += reloadHint;
  }
  // With TOLVI_PORT=2053, "-webPort 8443" is stored but not in effect, and the user is told so.
  if (flags.Has("webPort") && TRY(isPortOverridden(settings)))
    panel.Remarks += "But as long as TOLVI_PORT is set, that is its port.\n";
  return {};
}

// A new token that nobody has seen doesn't stay.
Result<void> tell(wiring::Storage& storage, const std::string& text, const std::string& newToken) {
  // Ignored, the signal turns into a failed write. Otherwise it would end the process before the
  // token could be deleted.
  std::signal(SIGPIPE, SIG_IGN);  // the reader may have gone
  fmt::print("{}", text);
  // The text may still be in the buffer, so it counts as told only once the flush has worked.
  if (std::fflush(stdout) == 0) return {};
  // Taken at once, as later calls may change errno.
  const std::string reason = std::strerror(errno);
  if (newToken.empty()) return Fail("standard output: {}", reason);
  // The changes are already kept by now, so deleting the token is a change of its own and needs
  // new Services on the whole storage.
  Services panel(storage);
  if (const auto deleted = deleteToken(panel, newToken); !deleted)
    return Fail("standard output: {}; delete the token {}, which nobody has seen: {}", reason, newToken,
                deleted.error().Text);
  return Fail("standard output: {}; the new token was deleted again, as nobody has seen it", reason);
}

Result<void> setting(Environment& environment, const Flags& flags) {
  TRY(checkSettings(flags));
  const auto storage = TRY(OpenStorage(environment));
  // These outlive the Services inside the work and carry the answer out. If the work fails, they
  // are never printed.
  std::string told, newToken;
  TRY(storage->AllOrNothing([&](wiring::Storage& part) -> Result<void> {
    Services panel{part};
    TRY(apply(panel, flags));
    told = panel.Told + panel.Remarks;
    newToken = panel.NewToken;
    return {};
  }));
  // Waits until the changes are kept, so a failed command leaves the first login alone. It also
  // runs if the password was the same already.
  if (flags.Has("password")) host::RemoveFirstLogin(environment);
  return tell(*storage, told, newToken);
}

constexpr Flag certFlags[] = {
    {"webCertFile", "FILE", "the panel's certificate"},
    {"webKeyFile", "FILE", "its private key"},
    {"reset", nullptr, "serve the panel without a certificate"},
};

// Has three forms: both files set the certificate, -reset clears both names, and no flag shows
// them.
Result<void> cert(Environment& environment, const Flags& flags) {
  const bool pair = flags.Has("webCertFile") && flags.Has("webKeyFile");
  if (flags.Has("webCertFile") != flags.Has("webKeyFile"))
    return FailAs(UsageError, "-webCertFile and -webKeyFile belong together");
  // One file without the other was refused above, so asking for the pair is enough.
  if (pair && flags.IsOn("reset")) return FailAs(UsageError, "-reset stands alone");
  if (pair && (flags.Text("webCertFile").empty() || flags.Text("webKeyFile").empty()))
    return FailAs(UsageError, "a file's name is empty; -reset serves the panel without a certificate");
  // The panel may run in another folder.
  const auto path = [&](const char* flag) { return std::filesystem::absolute(flags.Text(flag)).string(); };

  const auto storage = TRY(OpenStorage(environment));
  if (pair || flags.IsOn("reset")) {
    Services panel(*storage);
    // Both names go into one call, so a certificate is never stored without its key. An empty name
    // stands for no certificate.
    TRY(panel.Access.SettingsPage.ChangeSettings(
        {{"webCertFile", pair ? path("webCertFile") : ""}, {"webKeyFile", pair ? path("webKeyFile") : ""}}));
    TRY(warnOfFaults(panel.Access.SettingsPage));
    fmt::print("{}", reloadHint);
    return {};
  }
  for (const auto setting : {&AllSetting::WebCertFile, &AllSetting::WebKeyFile})
    fmt::print("{}: {}\n", KeyOf(setting), TRY(storage->Settings.GetString(KeyOf(setting))));
  return {};
}

constexpr Command settingCommands[] = {
    {"setting", "show or change settings, the login and API tokens", settingFlags, setting},
    {"cert", "show or set the panel's certificate", certFlags, cert},
};

}  // namespace

std::span<const Command> SettingCommands() { return settingCommands; }

}  // namespace app
