// Calls from the API to the mail sender and the bots. An unset function means that the service is not
// running.
#pragma once

#include <functional>

#include "base/context.h"
#include "notify/mail/service.h"

namespace api {

struct TgBotCapabilities {
  bool InlineEnabled = false;
  bool GroupPrivacy = false;
  std::string Username;
  bool Running = false;

  static std::span<const Field> Fields();
};

struct Notifiers {
  std::function<notify::MailTest(const Context&)> TestMail;
  std::function<Result<void>()> TestTelegram;
  std::function<Result<TgBotCapabilities>()> TelegramCapabilities;
  std::function<Result<void>(const Context&)> TestDiscord;

  // Sends a fresh backup to the bot's admins.
  std::function<void()> BackupToTelegram;
};

}  // namespace api
