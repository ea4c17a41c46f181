// What the settings page asks of the mail sender and the bots. A function that is absent means that the
// service doesn't run.
#pragma once

#include <functional>

#include "base/context.h"
#include "base/fields.h"

namespace api {

// How far a test mail got.
struct MailTest {
  bool Success = false;
  std::string Stage;  // "connect", "auth" or "send"
  std::string Msg;

  static std::span<const Field> Fields();
};

struct TgBotCapabilities {
  bool InlineEnabled = false;
  bool GroupPrivacy = false;
  std::string Username;
  bool Running = false;

  static std::span<const Field> Fields();
};

struct Notifiers {
  std::function<MailTest()> TestMail;
  std::function<Result<void>()> TestTelegram;
  std::function<Result<TgBotCapabilities>()> TelegramCapabilities;
  std::function<Result<void>(const Context&)> TestDiscord;

  std::function<void()> BackupToTelegram;  // a fresh backup for the bot's admins

  // Start or stop the bots as the settings say.
  std::function<void()> ReloadTelegram;
  std::function<void()> ReloadDiscord;
};

}  // namespace api
