#include "changes/control/settings.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "store/panel/sub_domains.h"

namespace changes {
namespace {

bool touches(const std::set<std::string>& changed, std::initializer_list<SettingMember> settings) {
  return std::ranges::any_of(settings, [&](SettingMember one) { return changed.contains(KeyOf(one)); });
}

bool needsCode(const AllSetting& before, const AllSetting& wanted) {
  if (!before.TwoFactorEnable) return false;
  const std::string token = Trim(wanted.TwoFactorToken);
  return !wanted.TwoFactorEnable || (!token.empty() && token != before.TwoFactorToken);
}

bool telegramChanged(const std::set<std::string>& changed, const AllSetting& wanted) {
  using S = AllSetting;
  return touches(changed, {&S::TgBotEnable}) ||
         (wanted.TgBotEnable && touches(changed, {&S::TgBotToken, &S::TgBotChatId, &S::TgBotAPIServer,
                                                  &S::TgBotProxy, &S::TgLang, &S::TimeLocation}));
}

bool discordChanged(const std::set<std::string>& changed, const AllSetting& wanted) {
  using S = AllSetting;
  return touches(changed, {&S::DiscordBotEnable, &S::DiscordRunTime}) ||
         (wanted.DiscordBotEnable && touches(changed, {&S::DiscordBotToken, &S::DiscordChannelId}));
}

}  // namespace

Result<void> PanelSettings::UpdateAllSetting(const AllSetting& before, const store::SettingsForm& wanted,
                                             const std::string& host) {
  if (needsCode(before, wanted)) TRY(sources_.Users.VerifyTwoFactorCode(wanted.TwoFactorCode));
  TRY(sources_.Page.UpdateAllSetting(before, wanted));
  if (wanted.SubDomain != before.SubDomain || wanted.WebDomain != before.WebDomain)
    TRY(keepFormerDomains(before, host));
  if (wanted.TwoFactorEnable && !before.TwoFactorEnable) TRY(sources_.Users.BumpLoginEpoch());
  apply(before, wanted);
  return {};
}

Result<void> PanelSettings::keepFormerDomains(const AllSetting& before, const std::string& host) {
  const AllSetting stored = TRY(sources_.Settings.GetAllSetting());  // in their normal form
  if (stored.SubDomain != before.SubDomain)
    TRY(store::NoteFormerSubDomain(sources_.Settings, before.SubDomain));
  if (stored.WebDomain != before.WebDomain && !EqualIgnoringCase(stored.WebDomain, host))
    TRY(sources_.Domain.Propose(before.WebDomain));
  return {};
}

void PanelSettings::apply(const AllSetting& before, const store::SettingsForm& wanted) {
  if (wanted.PanelOutbound != before.PanelOutbound)
    logger::WarnIfFailed(sources_.Xray.CatchUp("the panel's outbound"), "apply panel outbound change failed");
  const std::set<std::string> changed = store::ChangedKeys(before, wanted);
  if (telegramChanged(changed, wanted)) hooks_.ReloadTelegram();
  if (discordChanged(changed, wanted)) hooks_.ReloadDiscord();
}

}  // namespace changes
