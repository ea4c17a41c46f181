// Calls from the API to the mail sender and the bots. An unset function means that the service is not
// running.
#pragma once

#include <functional>

#include "base/threads/context.h"
#include "notify/mail/service.h"
#include "notify/telegram/life.h"

namespace api {

struct Notifiers {
  std::function<notify::MailTest(const Context&)> TestMail;
  std::function<Result<void>(const Context&)> TestTelegram;
  std::function<Result<notify::telegram::BotCapabilities>(const Context&)> TelegramCapabilities;
  std::function<Result<void>(const Context&)> TestDiscord;

  // Sends a fresh backup to the bot's admins.
  std::function<void()> BackupToTelegram;
};

}  // namespace api
