// Reads and changes the settings on behalf of the settings page and the command line, validating them before
// they are stored. Thread-safe.
#pragma once

#include <functional>

#include "store/panel/settings.h"

namespace store {

// The secrets that a save clears. The page never receives secrets, so a blank one otherwise means
// "unchanged".
struct ClearedSecrets {
  bool TgBotToken = false;
  bool LdapPassword = false;
  bool SmtpPassword = false;
  bool DiscordBotToken = false;
};

// Returns the settings with all secrets blanked.
AllSetting WithoutSecrets(AllSetting settings);

class SettingsPage {
 public:
  // Checks that only the running panel can make. Each may be empty.
  struct Hooks {
    // Fails if the core rejects this DNS section. It may start a process.
    std::function<Result<void>(const std::string& dns)> JsonDns;
    // Fails if a core would refuse the JSON subscriptions made with these settings. It may start a process.
    std::function<Result<void>(const AllSetting& settings)> JsonSubscription;
    // Whether one of the panel's own HTTP servers listens on this port now.
    std::function<bool(std::int64_t port)> HoldsPort;
  };

  SettingsPage(db::Database& database, Writer& writer, const Settings& settings, Hooks hooks)
      : database_(database), writer_(writer), settings_(settings), hooks_(std::move(hooks)) {}

  // Returns the settings with the secrets blanked, and flags that say which secrets are set.
  Result<AllSettingView> GetAllSettingView();

  // Validates `wanted` and stores it, or returns the first error and stores nothing. `before` holds the
  // settings that the caller read and edited: a field that is the same in both keeps its stored value, so
  // concurrent changes of other fields survive. If two saves change the same field, the later one wins.
  Result<void> UpdateAllSetting(const AllSetting& before, AllSetting wanted, const ClearedSecrets& cleared);

  // Changes some settings by key. Checks only the rules that involve these keys, so that one setting can be
  // repaired while another is invalid.
  Result<void> ChangeSettings(const Settings::Texts& changed);

 private:
  Result<void> checkJsonDns(const std::string& dns);
  Result<void> checkJsonSubscription(const AllSetting& before, const AllSetting& wanted);
  Result<void> checkTwoFactor(const AllSetting& before, const AllSetting& wanted);
  Result<void> checkListeners(const AllSetting& before, const AllSetting& wanted);
  Result<void> checkListener(const char* name, const std::string& listen, std::int64_t port);

  db::Database& database_;
  Writer& writer_;
  const Settings& settings_;
  const Hooks hooks_;
};

}  // namespace store
