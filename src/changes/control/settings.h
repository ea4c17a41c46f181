// Saves the panel's settings and applies those that can't wait for a restart. Thread-safe.
#pragma once

#include "changes/control/domain_trial.h"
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
  struct Sources {
    store::SettingsPage& Page;
    store::Settings& Settings;
    store::Users& Users;
    core::XrayService& Xray;
    DomainTrial& Domain;
  };
  PanelSettings(Sources sources, Hooks hooks) : sources_(sources), hooks_(std::move(hooks)) {}

  // Stores the settings as store::SettingsPage::UpdateAllSetting does. Disabling or replacing the second
  // factor needs a valid code, so that an unattended browser is not enough; enabling it ends all sessions. A
  // new domain goes on trial, unless it is the `host` under which the caller has reached the panel; that of
  // subscriptions doesn't take the place of the former one, which the apps have. A new outbound for the panel
  // is applied to the core, and a failure of that is only logged.
  Result<void> UpdateAllSetting(const AllSetting& before, const store::SettingsForm& wanted,
                                const std::string& host);

 private:
  Result<void> keepFormerDomains(const AllSetting& before, const std::string& host);
  void apply(const AllSetting& before, const store::SettingsForm& wanted);

  const Sources sources_;
  const Hooks hooks_;
};

}  // namespace changes
