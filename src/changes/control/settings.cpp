#include "changes/control/settings.h"

#include "base/logger.h"
#include "base/text.h"

namespace changes {
namespace {

bool needsCode(const AllSetting& before, const AllSetting& wanted) {
  if (!before.TwoFactorEnable) return false;
  const std::string token = Trim(wanted.TwoFactorToken);
  return !wanted.TwoFactorEnable || (!token.empty() && token != before.TwoFactorToken);
}

bool telegramChanged(const AllSetting& before, const AllSetting& wanted) {
  if (wanted.TgBotEnable != before.TgBotEnable) return true;
  return wanted.TgBotEnable &&
         (wanted.TgBotToken != before.TgBotToken || wanted.TgBotChatId != before.TgBotChatId ||
          wanted.TgBotAPIServer != before.TgBotAPIServer);
}

bool discordChanged(const AllSetting& before, const AllSetting& wanted) {
  if (wanted.DiscordBotEnable != before.DiscordBotEnable || wanted.DiscordRunTime != before.DiscordRunTime)
    return true;
  return wanted.DiscordBotEnable && (wanted.DiscordBotToken != before.DiscordBotToken ||
                                     wanted.DiscordChannelId != before.DiscordChannelId);
}

}  // namespace

Result<void> PanelSettings::UpdateAllSetting(const AllSetting& before, const AllSetting& wanted,
                                             const store::ClearedSecrets& cleared,
                                             const std::string& twoFactorCode) {
  if (needsCode(before, wanted)) TRY(users_.VerifyTwoFactorCode(twoFactorCode));
  TRY(page_.UpdateAllSetting(before, wanted, cleared));
  if (wanted.TwoFactorEnable && !before.TwoFactorEnable) TRY(users_.BumpLoginEpoch());
  apply(before, wanted);
  return {};
}

void PanelSettings::apply(const AllSetting& before, const AllSetting& wanted) {
  if (wanted.PanelOutbound != before.PanelOutbound)
    if (const auto restarted = xray_.RestartXray(core::Force::No); !restarted)
      logger::Warning("apply panel outbound change failed: {}", restarted.error().Text);
  if (telegramChanged(before, wanted)) hooks_.ReloadTelegram();
  if (discordChanged(before, wanted)) hooks_.ReloadDiscord();
}

}  // namespace changes
