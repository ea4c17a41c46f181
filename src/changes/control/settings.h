// Saves the panel's settings and applies those that can't wait for a restart. Thread-safe.
#pragma once

#include "core/service.h"
#include "store/panel/settings_page.h"
#include "store/panel/users.h"

namespace changes {

class PanelSettings {
 public:
  struct Hooks {
    // Starts, stops or restarts the Telegram bot according to the stored settings.
    std::function<void()> ReloadTelegram;

    // Starts, stops or restarts the Discord bot according to the stored settings.
    std::function<void()> ReloadDiscord;
  };
  PanelSettings(store::SettingsPage& page, store::Users& users, core::XrayService& xray, Hooks hooks)
      : page_(page), users_(users), xray_(xray), hooks_(std::move(hooks)) {}

  // Stores the settings as store::SettingsPage::UpdateAllSetting does. Disabling or replacing the second
  // factor needs a valid `twoFactorCode`, so that an unattended browser is not enough; enabling it ends all
  // sessions. A new outbound for the panel is applied to the core, and a failure of that is only logged.
  Result<void> UpdateAllSetting(const AllSetting& before, const AllSetting& wanted,
                                const store::ClearedSecrets& cleared, const std::string& twoFactorCode);

 private:
  void apply(const AllSetting& before, const AllSetting& wanted, const store::ClearedSecrets& cleared);

  store::SettingsPage& page_;
  store::Users& users_;
  core::XrayService& xray_;
  const Hooks hooks_;
};

}  // namespace changes
