// The settings as the settings page and the command line change them: all at once, and checked as a whole.
//
// Any thread may use it. Of two saves at the same time the later one wins where both changed the same.
#pragma once

#include <functional>

#include "store/panel/settings.h"

namespace store {

// Which secrets a save empties. A blank secret that is not among them stays as it is stored.
struct ClearedSecrets {
  bool TgBotToken = false;
  bool LdapPassword = false;
  bool SmtpPassword = false;
  bool DiscordBotToken = false;
};

AllSetting WithoutSecrets(AllSetting settings);

class SettingsPage {
 public:
  // What only the running panel knows.
  struct Hooks {
    // Whether the core takes this DNS section. It may start a process.
    std::function<Result<void>(const std::string& dns)> JsonDns;
    // Whether one of the panel's own HTTP servers listens on this port now.
    std::function<bool(std::int64_t port)> HoldsPort;
  };

  SettingsPage(db::Database& database, Writer& writer, const Settings& settings, Hooks hooks)
      : database_(database), writer_(writer), settings_(settings), hooks_(std::move(hooks)) {}

  Result<AllSettingView> GetAllSettingView();

  // `before` is what the caller read and made his wish of. The first failure ends it, and nothing is stored
  // then.
  Result<void> UpdateAllSetting(const AllSetting& before, AllSetting wanted, const ClearedSecrets& cleared);

  // Some settings by key. Only what is wrong with these fails, so that a single one can always be repaired.
  Result<void> ChangeSettings(const Settings::Texts& changed);

 private:
  Result<void> checkJsonDns(const std::string& dns);
  Result<void> checkTwoFactor(const AllSetting& before, const AllSetting& wanted);
  Result<void> checkListeners(const AllSetting& before, const AllSetting& wanted);
  Result<void> checkListener(const char* name, const std::string& listen, std::int64_t port);

  db::Database& database_;
  Writer& writer_;
  const Settings& settings_;
  const Hooks hooks_;
};

}  // namespace store
