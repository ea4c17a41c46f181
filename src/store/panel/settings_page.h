// Reads and changes the settings on behalf of the settings page and the command line, validating them before
// they are stored. Thread-safe.
#pragma once

#include <functional>
#include <set>

#include "store/panel/setting_rules.h"
#include "store/panel/settings.h"

namespace store {

// What the settings page sends. It never receives the secrets, so a blank one means "unchanged" unless the
// save clears it.
struct SettingsForm : AllSetting {
  std::string TwoFactorCode;
#define SECRET(member, key) bool Clear##member = false;
#define SWITCHED_SECRET(...)
#include "model/panel/all_setting.inc"

  static std::span<const Field> Fields();
};

// What the settings page shows.
struct SettingsView : AllSettingView {
  bool HasFixedPort = false;  // WebPort comes from TOLVI_PORT, and the setting doesn't count
  std::vector<Issue> Faults;  // of the stored settings

  static std::span<const Field> Fields();
};

// Returns the settings with all secrets blanked.
AllSetting WithoutSecrets(AllSetting settings);

// Returns the keys of the settings in which a save differs from what is stored.
std::set<std::string> ChangedKeys(const AllSetting& before, const SettingsForm& wanted);

class SettingsPage {
 public:
  // Checks that only the running panel can make. Each may be empty.
  struct Hooks {
    // Fails if the core rejects this DNS section. It may start a process.
    std::function<Result<void>(const std::string& dns)> JsonDns;
    // Fails if a core would refuse the JSON subscriptions made with these settings. It may start a process.
    std::function<Result<void>(const AllSetting& settings)> JsonSubscription;
    // Fails if clients' apps would refuse every Clash profile with these rules.
    std::function<Result<void>(const std::string& rules)> ClashRules;
    // Whether one of the panel's own HTTP servers listens on this port now.
    std::function<bool(std::int64_t port)> HoldsPort;
  };

  SettingsPage(db::Database& database, Writer& writer, const Settings& settings, Hooks hooks)
      : database_(database), writer_(writer), settings_(settings), hooks_(std::move(hooks)) {}

  // Returns the settings with the secrets blanked, flags that say which secrets are set, and FindFaults.
  Result<SettingsView> GetAllSettingView();

  // Returns what is wrong with the stored settings, as far as that can be told without a core. They may be
  // older than a rule, and files, addresses and ports change by themselves.
  Result<std::vector<Issue>> FindFaults();

  // Stores `wanted`, or returns the first fault of what it changes and stores nothing. `before` holds the
  // settings that the caller read and edited: a field that is the same in both keeps its stored value, so
  // concurrent changes of other fields survive. If two saves change the same field, the later one wins.
  Result<void> UpdateAllSetting(const AllSetting& before, SettingsForm wanted);

  // Like UpdateAllSetting, for some settings by key.
  Result<void> ChangeSettings(const Settings::Texts& asked);

 private:
  Result<void> check(const AllSetting& before, AllSetting& wanted, const std::set<std::string>& changed);
  std::vector<SettingRule> rulesFor(const AllSetting& before, const AllSetting& wanted,
                                    const std::set<std::string>& changed);
  std::vector<SettingRule> rulesOfCore();
  Result<void> checkJsonDns(const std::string& dns);
  Result<void> checkJsonSubscription(std::string AllSetting::*setting, const AllSetting& wanted);
  Result<void> checkToken(bool isOn, const std::string& sent, const char* key,
                          const std::set<std::string>& changed);
  Result<void> checkTwoFactor(const AllSetting& before, const AllSetting& wanted);
  Result<void> checkManagedTags(const AllSetting& settings);

  db::Database& database_;
  Writer& writer_;
  const Settings& settings_;
  const Hooks hooks_;
};

}  // namespace store
