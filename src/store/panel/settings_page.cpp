/*
 * Builds the view of the settings with the secrets blanked, and takes changes back.
 * UpdateAllSetting and ChangeSettings both work out the changed keys with ChangedKeys, pass them
 * to check, and open a write only after the check has passed. FindFaults runs the rules from
 * rulesFor on the stored settings, while check also runs those from rulesOfCore. The table
 * all_setting.inc is included with different macros, so the tests, flags and fields of the secrets
 * all come from one list.
 */
#include "store/panel/settings_page.h"

#include "base/secrets/totp.h"
#include "base/text/text.h"
#include "db/expressions.h"
#include "store/panel/api_tokens.h"
#include "store/panel/listening.h"
#include "store/panel/setting_keys.h"

namespace store {
namespace {

// Each entry of the table expands to a test of its key. An ordinary secret is kept unless its
// Clear flag is set, a switched one as long as its switch is on in the save. Other keys yield
// false, so a blank in an ordinary setting is a real value.
bool keepsStoredSecret(std::string_view sent, const SettingsForm& wanted) {
#define SECRET(member, key) \
  if (sent == key) return !wanted.Clear##member;
#define SWITCHED_SECRET(isOn, member, key) \
  if (sent == key) return wanted.isOn;
#include "model/panel/all_setting.inc"
  return false;
}

}  // namespace

// Switched secrets get no clear flag, because keepsStoredSecret goes by their switch instead.
std::span<const Field> SettingsForm::Fields() {
  static const std::vector<Field> fields =
      WithMore(AllSetting::Fields(), {
#define SECRET(member, key) Key<&SettingsForm::Clear##member>("clear" #member),
#define SWITCHED_SECRET(...)
#include "model/panel/all_setting.inc"
                                         Key<&SettingsForm::TwoFactorCode>("twoFactorCode")});
  return fields;
}

std::span<const Field> SettingsView::Fields() {
  static const std::vector<Field> fields =
      WithMore(AllSettingView::Fields(),
               {Key<&SettingsView::HasFixedPort>("hasFixedPort"), Nested<&SettingsView::Faults>("faults")});
  return fields;
}

AllSetting WithoutSecrets(AllSetting settings) {
  for (const Field& field : AllSetting::Fields())
    if (PlaceOfSecret(field.Json)) SetText(settings, field, "");
  return settings;
}

// Compares the fields as text. A blank secret that is to be kept is no change, even if `before`
// holds its value: with "abc" before and "" sent, the key is left out, but with its Clear flag set
// it is included.
std::set<std::string> ChangedKeys(const AllSetting& before, const SettingsForm& wanted) {
  std::set<std::string> changed;
  for (const Field& field : AllSetting::Fields()) {
    const std::string text = GetText(wanted, field);
    const bool isKept = Trim(text).empty() && keepsStoredSecret(field.Json, wanted);
    if (!isKept && text != GetText(before, field)) changed.insert(field.Json);
  }
  return changed;
}

Result<SettingsView> SettingsPage::GetAllSettingView() {
  SettingsView view;
  // Assigns only the AllSetting part of the view. The effective port must be filled in after this,
  // which would overwrite it.
  static_cast<AllSetting&>(view) = WithoutSecrets(TRY(settings_.GetAllSetting()));
  // With 0 as the setting, only a fixed port can give a result other than 0: TOLVI_PORT=8080 gives
  // 8080 and so true, no TOLVI_PORT gives 0 and so false.
  view.HasFixedPort = settings_.PanelPort({.WebPort = 0}) != 0;
  view.WebPort = settings_.PanelPort(view);
// Asks the store, since the secrets in the view are blank by now.
#define SECRET(member, key) view.Has##member = TRY(settings_.IsSet(key));
#include "model/panel/all_setting.inc"
  view.HasWarpSecret = TRY(settings_.IsSet(WarpKey));
  view.HasNordSecret = TRY(settings_.IsSet(NordKey));
  view.HasApiToken = TRY(AnyApiTokenEnabled(database_));
  view.Faults = TRY(FindFaults());
  return view;
}

// Passes the stored settings as both the old and the wanted ones, with no changed keys. So
// checkToken accepts a blank token if IsSet finds one stored.
Result<std::vector<Issue>> SettingsPage::FindFaults() {
  const AllSetting stored = TRY(settings_.GetAllSetting());
  std::vector<Issue> faults = CheckRules(AllSetting::Fields(), &stored);
  // An error that names its own fault keeps it; any other is put down to the key given, which for
  // a rule is its first setting.
  const auto note = [&](std::string_view key, const Result<void>& checked) {
    if (checked) return;
    const Error& error = checked.error();
    faults.push_back({error.Fault ? *error.Fault : Fault{std::string(key)}, Trim(error.Text)});
  };
  for (const SettingRule& rule : rulesFor(stored, stored, {})) {
    // A rule gets a reference through which it can change the settings, so each starts from a
    // fresh copy.
    AllSetting copy = stored;
    note(KeyOf(rule.Settings.front()), rule.Check(copy));
  }
  note(KeyOf(&AllSetting::LdapInboundTags), checkManagedTags(stored));
  return faults;
}

// Takes `wanted` by value because the rules may change it. The texts are read from it after the
// check, so what a rule has changed is what gets stored.
Result<void> SettingsPage::UpdateAllSetting(const AllSetting& before, SettingsForm wanted) {
  TRY(check(before, wanted, ChangedKeys(before, wanted)));
  return writer_.Run([&](Write& write) -> Result<void> {
    const AllSetting now = TRY(settings_.GetAllSetting());  // includes concurrent changes
    Settings::Texts texts;
    for (const Field& field : AllSetting::Fields()) {
      const std::string text = GetText(wanted, field);
      // Leaves the row as it is. For a secret that can't be decrypted, `now` has only the default,
      // and writing that would destroy what is stored.
      if (Trim(text).empty() && keepsStoredSecret(field.Json, wanted)) continue;
      // Merges three versions. If `before` and `wanted` have "a" and `now` has "b", "b" stays; if
      // `wanted` has "c", "c" is stored whatever `now` has.
      texts[field.Json] = text == GetText(before, field) ? GetText(now, field) : text;
    }
    return settings_.SetAll(write, texts);
  });
}

Result<void> SettingsPage::ChangeSettings(const Settings::Texts& asked) {
  const AllSetting before = TRY(settings_.GetAllSetting());
  SettingsForm wanted{before};
  for (const auto& [key, text] : asked) {
    // Searches only the fields of AllSetting, so the clear flags and the two-factor code of the
    // form count as unknown settings here.
    const auto field = std::ranges::find(AllSetting::Fields(), std::string_view(key), &Field::Json);
    if (field == AllSetting::Fields().end()) return Fail("unknown setting: {}", key);
    if (!SetText(wanted, *field, text)) return Fail("{} has an invalid value: \"{}\"", key, text);
  }
  TRY(check(before, wanted, ChangedKeys(before, wanted)));
  Settings::Texts texts;
  // Takes the text from `wanted`, not from `asked`, so that it is stored as SetText and the rules
  // have left it.
  for (const Field& field : AllSetting::Fields())
    if (asked.contains(field.Json)) texts[field.Json] = GetText(wanted, field);
  return writer_.Run([&](Write& write) { return settings_.SetAll(write, texts); });
}

// Rules ----------------------------------------------------------------------------------------------------

// Only what changes may be refused for its own fault: another that was stored before, or has come since, must
// not block a repair.
Result<void> SettingsPage::check(const AllSetting& before, AllSetting& wanted,
                                 const std::set<std::string>& changed) {
  // The first failure ends the check, so a fault found by rulesFor is returned before a hook of
  // rulesOfCore can start a process.
  for (const auto& rules : {rulesFor(before, wanted, changed), rulesOfCore()})
    for (const SettingRule& rule : rules) {
      // One changed setting is enough to run a rule. The first changed one, in the rule's own
      // order, is the one handed to Blame.
      const auto found = std::ranges::find_if(
          rule.Settings, [&](SettingMember setting) { return changed.contains(KeyOf(setting)); });
      if (found != rule.Settings.end()) TRY(Blame({KeyOf(*found)}, rule.Check(wanted)));
    }
  for (const Issue& issue : CheckRules(AllSetting::Fields(), &wanted))
    if (changed.contains(issue.Field)) return FailAt(issue, "{}", issue.Message);
  return {};
}

// The rules outlive this call, so they capture copies of its arguments. FindFaults passes a
// temporary for `changed`, which may be gone by the time its loop runs them.
std::vector<SettingRule> SettingsPage::rulesFor(const AllSetting& before, const AllSetting& wanted,
                                                const std::set<std::string>& changed) {
  using S = AllSetting;
  const std::int64_t panelPort = settings_.PanelPort(wanted);
  std::vector<SettingRule> rules = PlainSettingRules(panelPort);
  rules.push_back(
      {{&S::TwoFactorEnable, &S::TwoFactorToken}, [=, this](S& s) { return checkTwoFactor(before, s); }});
  for (const auto& [isOn, token] :
       {std::pair(&S::TgBotEnable, &S::TgBotToken), {&S::DiscordBotEnable, &S::DiscordBotToken}})
    rules.push_back(
        {{token, isOn}, [=, this](S& s) { return checkToken(s.*isOn, s.*token, KeyOf(token), changed); }});
  // An address that can't be opened would keep the panel from starting again.
  for (const WantedListener& listener : ListenersOf(wanted, panelPort))
    rules.push_back({listener.Settings, [=, this](const S&) {
                       return CheckListener(database_, settings_, listener, hooks_.HoldsPort);
                     }});
  // Names the switch as well, so turning routing on checks rules that were stored unchecked while
  // it was off.
  rules.push_back({{&S::SubClashRules, &S::SubClashEnableRouting}, [this](S& s) {
                     if (!s.SubClashEnableRouting || !hooks_.ClashRules) return Result<void>();
                     const auto checked = hooks_.ClashRules(s.SubClashRules);
                     return checked ? checked : Wrap(checked.error(), "{}", KeyOf(&S::SubClashRules));
                   }});
  return rules;
}

// These may start a process, so they are only asked about changes. The settings of the JSON subscription are
// part of every client's configuration, which a core refuses as a whole.
std::vector<SettingRule> SettingsPage::rulesOfCore() {
  using S = AllSetting;
  // Each part has a rule of its own, so only the parts that change are tried.
  std::vector<SettingRule> rules{{{&S::SubJsonDns}, [this](S& s) { return checkJsonDns(s.SubJsonDns); }}};
  for (const auto part : {&S::SubJsonMux, &S::SubJsonRules, &S::SubJsonFinalMask})
    rules.push_back({{part}, [this, part](S& s) { return checkJsonSubscription(part, s); }});
  return rules;
}

Result<void> SettingsPage::checkJsonDns(const std::string& dns) {
  if (Trim(dns).empty() || !hooks_.JsonDns) return {};
  const auto checked = hooks_.JsonDns(dns);
  if (!checked) return Fail("JSON subscription DNS is invalid: {}", checked.error().Text);
  return {};
}

Result<void> SettingsPage::checkJsonSubscription(std::string AllSetting::*setting, const AllSetting& wanted) {
  if (!hooks_.JsonSubscription) return {};
  // Tries the one setting on top of the defaults, so that a fault in another part isn't blamed on
  // this one.
  AllSetting alone;
  alone.*setting = wanted.*setting;
  const auto checked = hooks_.JsonSubscription(alone);
  // The apps bring geofiles of their own, which may have lists that this server's lack.
  if (checked || checked.error().Text.contains(".dat")) return {};
  return Fail("the clients' apps would refuse the JSON subscription: {}", checked.error().Text);
}

// A bot can't be on without its token, which is sent only if it changes.
Result<void> SettingsPage::checkToken(bool isOn, const std::string& sent, const char* key,
                                      const std::set<std::string>& changed) {
  if (!isOn || !Trim(sent).empty()) return {};
  // A token that is being cleared is among the changes, so it counts as missing although the old
  // one is still stored.
  const bool isKept = !changed.contains(key) && TRY(settings_.IsSet(key));
  return isKept ? Result<void>() : FailAt({key, "required"}, "{} is missing", key);
}

// Without a usable secret every code is wrong, and nobody could log in any more.
Result<void> SettingsPage::checkTwoFactor(const AllSetting& before, const AllSetting& wanted) {
  if (!wanted.TwoFactorEnable) return {};
  const std::string& sent = wanted.TwoFactorToken;
  // A blank token means that the stored one stays, so that one is tested instead.
  if (IsTotpSecret(Trim(sent).empty() ? before.TwoFactorToken : sent)) return {};
  // A secret that can't be decrypted reads as "" but still has its row, which tells it from one
  // that was never set. With such a secret two-factor login may stay on, but can't be turned on.
  const bool cantBeOpened =
      before.TwoFactorToken.empty() && TRY(settings_.IsSet(KeyOf(&AllSetting::TwoFactorToken)));
  if (before.TwoFactorEnable && cantBeOpened && Trim(sent).empty()) return {};
  return Fail("two-factor login needs a secret in base32");
}

// The inbound may have been deleted, so this refuses no change of the list.
Result<void> SettingsPage::checkManagedTags(const AllSetting& settings) {
  if (!settings.LdapEnable) return {};
  std::vector<std::string> tags = CommaList(settings.LdapInboundTags);
  const auto known = TRY(database_.Query<std::string>(
      "SELECT tag FROM inbounds WHERE " + db::In(database_, "tag"), db::List(tags)));
  // What remains are the tags without an inbound: "a,b" with an inbound tagged "a" leaves "b" for
  // the message.
  std::erase_if(tags, [&](const std::string& tag) { return std::ranges::count(known, tag) > 0; });
  if (tags.empty()) return {};
  const std::string missing = Join(tags, ", ");
  return FailAt({KeyOf(&AllSetting::LdapInboundTags), "unknown", missing}, "no inbound has the tag {}",
                missing);
}

}  // namespace store
