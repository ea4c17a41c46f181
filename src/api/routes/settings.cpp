/*
 * Lets a client read and change the panel's settings, its user's name and password, and its API
 * tokens, and test a regular expression or a host name. The handlers keep no state: they read a
 * body into a form through its Fields table and hand the work to the services. TRY leaves a
 * handler at the first error, so the order of the lines is the order of the checks. A change of
 * the settings lays the body over the stored values, drops faults that were stored before, and
 * passes the old and new values on together. The table at the end ties the handlers to their
 * paths.
 */
#include "api/frame/answer.h"
#include "api/frame/callers.h"
#include "api/frame/clean_input.h"
#include "api/routes/tables.h"
#include "base/encoding/hash.h"
#include "base/text/pattern.h"
#include "base/text/text.h"
#include "host/public_address.h"
#include "model/meanings.h"
#include "model/panel/xray_template.h"
#include "net/international_name.h"
#include "net/url.h"
#include "store/traffic/calendars.h"
#include "wiring/access.h"
#include "wiring/control.h"
#include "wiring/host.h"
#include "wiring/storage.h"
#include "wiring/subscriptions.h"

namespace api {
namespace {

using namespace std::chrono_literals;

constexpr const char* cantRead = "pages.settings.toasts.getSettings";
constexpr const char* settingsChanged = "pages.settings.toasts.modifySettings";  // also used for failures

// The settings page ---------------------------------------------------------------------------------------

Answer getAllSetting(const Services& panel, web::Request&) {
  return TRY(panel.Access.SettingsPage.GetAllSettingView());
}

// Gives the stored settings as JSON text, and not the view that getAllSetting sends. The table
// uses it twice: as what reading shows and as what an update replaces. Both have to name the same
// function for their texts to be comparable.
Result<std::string> settingsAsStored(const Services& panel, db::Handle&, const web::Request&) {
  return ToJson(TRY(panel.Storage.Settings.GetAllSetting())).Text;
}

// The presets depend on how the panel was called: the request's host is first turned into the
// public host, and the settings are then read for that one. An error in any of the steps ends the
// handler, so no partial presets are sent.
Answer getDefaultSettings(const Services& panel, web::Request& request) {
  json::object presets = TRY(panel.Storage.Settings.GetDefaultSettings(
      TRY(panel.Subscriptions.Collector.PublicHostOf(GetRequestHost(panel, request)))));
  const auto calendars =
      TRY(store::Calendars::Read(panel.Storage.Database, panel.Storage.Settings, panel.Now()));
  // The name comes from the calendar in use and not from the text of a setting. The assignment
  // replaces a timeZone that the presets may already hold.
  presets["timeZone"] = calendars.Main().Zone().Name();
  return json::value(std::move(presets));
}

// Values stay text whatever the type of the setting, so a port is sent as "2096" and not as 2096.
Answer getFactoryDefaults(const Services& panel, web::Request&) {
  json::object defaults;
  for (const auto& [key, text] : panel.Storage.Settings.GetFactoryDefaults()) defaults[key] = text;
  return json::value(std::move(defaults));
}

Answer getDefaultXrayConfig(const Services&, web::Request&) { return TRY(GetDefaultXrayConfig()); }

// The body is checked as a whole, but a fault that was stored before must not block the other settings.
Result<void> readForm(web::Request& request, const AllSetting& before, store::SettingsForm& form) {
  // The form already holds the stored values, so a key that isn't sent keeps its value. The result
  // is kept and not passed to TRY, because the faults in request.Issues are still to be sorted.
  const auto read = ReadBodyInto(request, store::SettingsForm::Fields(), &form);
  // The comparison is of use only after the body has been read. A value of the wrong type may
  // never have reached the form, so its key would look unchanged; faults of the rule "type" are
  // therefore never taken for older ones.
  const auto changed = store::ChangedKeys(before, form);
  const auto isOlder = [&](const Issue& issue) {
    return issue.Rule != "type" && !changed.contains(issue.Field);
  };
  // Success is declared only if older faults were removed and none is left. One old fault: 1 is
  // erased, the list is empty, and the form is accepted. One old and one new: 1 is erased, one
  // stays, and the error in read is returned with just the new one listed. With nothing erased,
  // read stands as it is, so a body that can't be read at all remains an error.
  return std::erase_if(request.Issues, isOlder) && request.Issues.empty() ? Result<void>() : read;
}

// The settings are read once, and this one copy serves as the base of the form, as the measure of
// what has changed and as the old state for UpdateAllSetting.
Answer updateSetting(const Services& panel, web::Request& request) {
  const AllSetting before = TRY(panel.Storage.Settings.GetAllSetting());
  // The secrets are taken out of the form's copy only. The stored ones remain in before, which is
  // passed along with the form.
  store::SettingsForm form{store::WithoutSecrets(before)};  // for keys that aren't sent
  TRY(readForm(request, before, form));
  // Works on the form in place, so it has to come after the reading and before the update. The
  // callback hands over the settings read above instead of reading them again.
  TRY(CleanInput(form, [&] { return Result<AllSetting>(before); }));
  // The name under which the caller reached the panel, such as panel.example.org for a header of
  // panel.example.org:2053.
  const std::string host = net::HostWithoutPort(request.GetHeader("Host"));
  return panel.Control.Settings.UpdateAllSetting(before, form, host);
}

struct ValidateRegexForm {
  std::string Regex;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&ValidateRegexForm::Regex>("regex")};
    return fields;
  }
};

// A faulty expression is an expected result here and not a failed request, so its text is put into
// an envelope by hand.
Answer validateRegex(const Services&, web::Request& request) {
  // TRY returns from the function around it. Inside this lambda it ends just the check, so an
  // unreadable body and a faulty expression both arrive in checked. The compiled pattern is thrown
  // away: "a+" gives true and no text, an unclosed "(" gives false and the reason.
  const auto check = [&]() -> Result<void> {
    TRY(Pattern::Compile(TRY(ReadBody<ValidateRegexForm>(request)).Regex));
    return {};
  };
  const auto checked = check();
  return Envelope(checked.has_value(), checked ? "" : checked.error().Text);
}

// The DNS is asked for names in ASCII, so bücher.example is looked up as xn--bcher-kva.example.
// The outcome is compared with the public addresses known by now. UntilStop is handed on because a
// lookup may take long.
Answer leadsHere(const Services& panel, web::Request& request) {
  return json::value(host::LeadsHere(request.UntilStop, net::AsciiName(request.Parameters.at("name")),
                                     panel.Host.Monitor.PublicAddress.Known()));
}

Answer restartPanel(const Services& panel, web::Request&) {
  panel.RestartPanel(3s);
  return Nothing();
}

// The panel's user ----------------------------------------------------------------------------------------

struct UpdateUserForm {
  std::string OldUsername;
  std::string OldPassword;
  std::string NewUsername;
  std::string NewPassword;
  std::string TwoFactorCode;

  // None of these fields is marked as required, so one that isn't sent arrives as an empty string.
  // The checks in checkUserForm have to deal with that.
  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&UpdateUserForm::OldUsername>("oldUsername"),
        Key<&UpdateUserForm::OldPassword>("oldPassword"),
        Key<&UpdateUserForm::NewUsername>("newUsername"),
        Key<&UpdateUserForm::NewPassword>("newPassword"),
        Key<&UpdateUserForm::TwoFactorCode>("twoFactorCode"),
    };
    return fields;
  }
};

// The name may match as typed or in the form that AsMeant makes of it. The typed form is kept as a
// choice so that a stored name which AsMeant would alter still fits. The password gets no such
// leniency, and it isn't checked at all if the name is wrong.
bool fits(const User& user, const std::string& name, const std::string& password) {
  const bool isName = name == user.Username || AsMeant(name) == user.Username;
  return isName && CheckPassword(password, user.Password);
}

// The order matters. Without the right old name and password a caller learns nothing about the
// other fields, and the two-factor code is verified last, when nothing else stands against the
// change. An empty new name is reported at newPassword too.
Result<void> checkUserForm(const Services& panel, const web::Request& request, bool isHim,
                           const UpdateUserForm& form) {
  // The translated text is passed as an argument to "{}" and not as the format, so braces in a
  // translation are not read as placeholders.
  if (!isHim)
    return FailAt({"oldPassword"}, "{}",
                  Translate(panel, request, "pages.settings.toasts.originalUserPassIncorrect"));
  if (form.NewUsername.empty() || form.NewPassword.empty())
    return FailAt({"newPassword"}, "{}",
                  Translate(panel, request, "pages.settings.toasts.userPassMustBeNotEmpty"));
  return panel.Access.Users.VerifyTwoFactorCode(form.TwoFactorCode);
}

Answer updateUser(const Services& panel, web::Request& request) {
  // TRY isn't used here, since an unreadable body is answered with another text than the route's
  // own for failures.
  const auto form = ReadBody<UpdateUserForm>(request);
  if (!form) return Answer(form.error()).Saying(settingsChanged);
  const auto user = TRY(GetLoginUser(panel, request));
  // Without a user this is false, so checkUserForm refuses and user is set wherever it is
  // dereferenced below. Suppose a form that changes a/1 to b/2 is sent twice: the second time the
  // user is b, a/1 no longer fits but b/2 does, and the answer is a success that changes nothing
  // and asks for no code.
  const bool isHim = user && fits(*user, form->OldUsername, form->OldPassword);
  // Whoever got no answer, and has logged in with the new password since, asks for it once more.
  if (user && !isHim && fits(*user, form->NewUsername, form->NewPassword)) return Nothing();
  if (const auto checked = checkUserForm(panel, request, isHim, *form); !checked)
    return Answer(checked.error()).Saying("pages.settings.toasts.modifyUserError");
  // The session keeps the old login epoch, so it ends at the next request.
  return panel.Access.Users.UpdateUser(user->Id, form->NewUsername, form->NewPassword);
}

// API tokens ----------------------------------------------------------------------------------------------

struct ApiTokenCreateForm {
  std::string Name;
  std::string Scope;
  // Unix time in milliseconds. It stays 0 if the body leaves it out.
  UnixMs ExpiresAt = 0;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&ApiTokenCreateForm::Name>("name"), Key<&ApiTokenCreateForm::Scope>("scope"),
        Key<&ApiTokenCreateForm::ExpiresAt>("expiresAt").Means(InUnixMsOrNever)};
    return fields;
  }
};

// The caller has to state which scope it takes the token to have. It goes to the service together
// with the id, so a request made from an outdated list can be told from a current one.
struct ApiTokenScopeForm {
  std::string ExpectedScope;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&ApiTokenScopeForm::ExpectedScope>("expectedScope").Must("required")};
    return fields;
  }
};

// Enabled must be present in the body: its default is false, so a forgotten key would otherwise
// switch the token off. The rule is "given" and not "required", as false is a proper value here.
struct ApiTokenEnabledForm {
  bool Enabled = false;
  std::string ExpectedScope;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&ApiTokenEnabledForm::Enabled>("enabled").Must("given"),
        Key<&ApiTokenEnabledForm::ExpectedScope>("expectedScope").Must("required")};
    return fields;
  }
};

Answer listApiTokens(const Services& panel, web::Request&) { return TRY(panel.Access.ApiTokens.List()); }

Answer createApiToken(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<ApiTokenCreateForm>(request));
  return TRY(panel.Access.ApiTokens.Create(form.Name, form.Scope, form.ExpiresAt));
}

// The id in the path is checked before the body is read, so a bad id is the error that is reported
// if both are wrong.
Answer deleteApiToken(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  const auto form = TRY(ReadBody<ApiTokenScopeForm>(request));
  return panel.Access.ApiTokens.DeleteExpectedScope(id, form.ExpectedScope);
}

// Sets the state that is sent instead of flipping the current one, so a repeated request asks for
// the same state again.
Answer setApiTokenEnabled(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  const auto form = TRY(ReadBody<ApiTokenEnabledForm>(request));
  return panel.Access.ApiTokens.SetEnabledExpectedScope(id, form.ExpectedScope, form.Enabled);
}

// Those POST routes that only read or check carry ChangesNothing, because their method alone would
// suggest a change; a new one of this kind needs it too. ListsIssues belongs to the update, whose
// readForm leaves in request.Issues just the faults that the caller has to mend. Creating a token
// is marked IsSecret because its answer holds the token's text.
constexpr Route settingRoutes[] = {
    {.Method = "POST",
     .Pattern = "/setting/all",
     .Handler = getAllSetting,
     .Failed = cantRead,
     .Summary = "Read all settings",
     .Reply = Shape<store::SettingsView>(),
     .ChangesNothing = true,
     .Shows = settingsAsStored},
    {.Method = "POST",
     .Pattern = "/setting/defaultSettings",
     .Handler = getDefaultSettings,
     .Failed = cantRead,
     .Summary = "Read the values with which forms are preset",
     .Reply =
         {.Example =
              R"({"expireDiff":0,"trafficDiff":0,"pageSize":25,"webCertFile":"","webKeyFile":"",)"
              R"("datepicker":"gregorian","timeZone":"Europe/Berlin","subEnable":true,"subJsonEnable":false,)"
              R"("subClashEnable":false,"subPath":"/sub/","subJsonPath":"/json/",)"
              R"("subClashPath":"/clash/","subURI":"https://panel.example.org:2096/sub/",)"
              R"("subJsonURI":"","subClashURI":""})"},
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/setting/factoryDefaults",
     .Handler = getFactoryDefaults,
     .Summary = "Read the built-in default of each setting, as text",
     .Reply = {.Example = R"({"subPort":"2096","subPath":"/sub/"})"},
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/setting/update",
     .Handler = updateSetting,
     .Succeeded = settingsChanged,
     .Failed = settingsChanged,
     .Summary = "Change the settings that are sent; the others keep their values",
     .Body = Shape<store::SettingsForm>(R"({"pageSize":25})"),
     .ListsIssues = true,
     .Replaces = settingsAsStored},
    {.Method = "POST",
     .Pattern = "/setting/validateRegex",
     .Handler = validateRegex,
     .Summary = "Check a regular expression",
     .Body = Shape<ValidateRegexForm>(),
     .ChangesNothing = true},
    {.Method = "GET",
     .Pattern = "/setting/leadsHere/:name",
     .Handler = leadsHere,
     .Summary = "Tell whether the DNS leads a host name to this server",
     .Reply = {.Example = "true"}},
    {.Method = "POST",
     .Pattern = "/setting/updateUser",
     .Handler = updateUser,
     .Succeeded = "pages.settings.toasts.modifyUser",
     .Failed = "pages.settings.toasts.modifyUser",
     .Summary = "Change the name and password of the panel's user",
     .Body = Shape<UpdateUserForm>()},
    {.Method = "POST",
     .Pattern = "/setting/restartPanel",
     .Handler = restartPanel,
     .Succeeded = "pages.settings.restartPanelSuccess",
     .Summary = "Restart the panel in three seconds"},
    {.Method = "GET",
     .Pattern = "/setting/getDefaultJsonConfig",
     .Handler = getDefaultXrayConfig,
     .Failed = cantRead,
     .Summary = "Read the built-in configuration template of the core",
     .Reply = {.Example = R"({"log":{},"inbounds":[],"outbounds":[],"routing":{}})"}},
    {.Method = "GET",
     .Pattern = "/setting/apiTokens",
     .Handler = listApiTokens,
     .Failed = cantRead,
     .Summary = "List the API tokens, without their texts",
     .Reply = ListShape<ApiTokenView>()},
    {.Method = "POST",
     .Pattern = "/setting/apiTokens/create",
     .Handler = createApiToken,
     .Failed = settingsChanged,
     .Summary = "Make an API token; only this answer shows its text",
     .Body = Shape<ApiTokenCreateForm>(),
     .Reply = Shape<ApiTokenView>(),
     .IsSecret = true},
    {.Method = "POST",
     .Pattern = "/setting/apiTokens/delete/:id",
     .Handler = deleteApiToken,
     .Succeeded = settingsChanged,
     .Failed = settingsChanged,
     .Summary = "Delete an API token",
     .Body = Shape<ApiTokenScopeForm>()},
    {.Method = "POST",
     .Pattern = "/setting/apiTokens/setEnabled/:id",
     .Handler = setApiTokenEnabled,
     .Succeeded = settingsChanged,
     .Failed = settingsChanged,
     .Summary = "Switch an API token on or off",
     .Body = Shape<ApiTokenEnabledForm>()},
};

}  // namespace

// The table is hidden in the unnamed namespace and reached through this span, which stays valid
// because the table has static storage.
std::span<const Route> SettingRoutes() { return settingRoutes; }

}  // namespace api
