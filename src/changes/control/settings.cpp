#include "changes/control/settings.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "store/panel/sub_domains.h"

namespace changes {
namespace {

bool needsCode(const AllSetting& before, const AllSetting& wanted) {
  if (!before.TwoFactorEnable) return false;
  const std::string token = Trim(wanted.TwoFactorToken);
  return !wanted.TwoFactorEnable || (!token.empty() && token != before.TwoFactorToken);
}

// The page never gets to see a bot's token, and sends it only if it is new.
bool hasNewToken(const std::string& sent, const std::string& stored, bool isCleared) {
  const std::string token = Trim(sent);
  return token.empty() ? isCleared : token != stored;
}

bool telegramChanged(const AllSetting& before, const store::SettingsForm& wanted) {
  const auto values = [](const AllSetting& settings) {
    return std::tie(settings.TgBotChatId, settings.TgBotAPIServer, settings.TgBotProxy, settings.TgLang,
                    settings.TimeLocation);
  };
  if (wanted.TgBotEnable != before.TgBotEnable) return true;
  return wanted.TgBotEnable && (hasNewToken(wanted.TgBotToken, before.TgBotToken, wanted.ClearTgBotToken) ||
                                values(wanted) != values(before));
}

bool discordChanged(const AllSetting& before, const store::SettingsForm& wanted) {
  if (wanted.DiscordBotEnable != before.DiscordBotEnable || wanted.DiscordRunTime != before.DiscordRunTime)
    return true;
  return wanted.DiscordBotEnable &&
         (hasNewToken(wanted.DiscordBotToken, before.DiscordBotToken, wanted.ClearDiscordBotToken) ||
          wanted.DiscordChannelId != before.DiscordChannelId);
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
  if (telegramChanged(before, wanted)) hooks_.ReloadTelegram();
  if (discordChanged(before, wanted)) hooks_.ReloadDiscord();
}

}  // namespace changes
