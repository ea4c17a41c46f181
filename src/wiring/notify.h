// The wing of what the panel tells its operator by itself. Each restart of the server makes it anew, on top
// of all other wings.
#pragma once

#include "notify/discord/alerts.h"
#include "notify/discord/commands.h"
#include "notify/discord/gateway.h"
#include "notify/mail/alerts.h"
#include "notify/telegram/life.h"
#include "wiring/wings.h"

namespace wiring {

struct Notify {
  // The languages and the bot's memory must outlive it, and whoever still sends.
  Notify(Wings& wings, const web::Languages& languages, notify::telegram::BotMemory& telegramMemory);

  // Has all channels told of the events from now on. The bus keeps `self` alive while a message is under
  // way.
  static void Subscribe(const std::shared_ptr<Notify>& self, EventBus& events);

  // Start or stop a bot, as the settings say now.
  void ReloadTelegram() { Telegram.Reload(); }
  void ReloadDiscord();

  // Lets the commands end that admins have given in Discord, and takes no more.
  void EndCommands() { gateway_.End(); }

  // Returns what is wrong with the bots that are switched on.
  std::vector<host::Trouble> Troubles() const;

  // Gives up the messages that are under way. Nothing is sent afterwards. The Telegram bot's handlers may
  // still be running; see BotLife::Stop.
  void Stop();

  const notify::EmailService Email;
  const notify::DiscordService Discord;
  const notify::DiscordSources DiscordSources;
  const notify::telegram::PanelServices TelegramSources;
  notify::telegram::BotLife Telegram;

 private:
  const store::Settings& settings_;
  const Context life_;
  std::mutex reloading_;
  notify::EmailAlerts emailAlerts_;
  notify::DiscordAlerts discordAlerts_;
  const notify::DiscordCommands commands_;
  notify::GatewayClient gateway_;
};

}  // namespace wiring
