// The wing of what the panel tells its operator by itself. Each restart of the server makes it anew, on top
// of all other wings.
#pragma once

#include "base/mutex.h"
#include "notify/discord/commands.h"
#include "notify/discord/gateway.h"
#include "notify/discord/service.h"
#include "notify/mail/alerts.h"
#include "notify/outbox.h"
#include "notify/selection.h"
#include "notify/telegram/life.h"
#include "wiring/wings.h"

namespace wiring {

struct Notify {
  // All arguments must outlive it, and whoever still sends.
  Notify(Wings& wings, notify::Outbox& outbox, notify::telegram::BotMemory& telegramMemory,
         notify::ReportNotes& discordReport);
  ~Notify() { Stop(); }

  // Has all channels told of the events from now on, and of what has not arrived yet.
  static void Subscribe(const std::shared_ptr<Notify>& self, EventBus& events);

  // Start or stop a bot, as the settings say now. None runs while the panel doesn't lead.
  void ReloadTelegram() { Telegram.Reload(); }
  void ReloadDiscord();

  // Lets the commands end that admins have given in Discord, and takes no more.
  void EndCommands() { gateway_.End(); }

  // Returns what is wrong with the channels that are switched on.
  host::Troubles Troubles() const;

  // Ends the messages that are under way; alerts among them stay in the outbox. Nothing is sent afterwards.
  // The Telegram bot's handlers may still be running; see BotLife::Stop.
  void Stop();

  const notify::EmailService Email;
  const notify::DiscordService Discord;
  const notify::DiscordSources DiscordSources;
  const notify::telegram::PanelServices TelegramSources;
  notify::telegram::BotLife Telegram;

 private:
  void post(const Event& event);
  Result<void> send(const Context& context, const notify::Addressee& to, const notify::Alert& alert) const;

  db::Database& database_;
  const store::Settings& settings_;
  const Context life_;
  Mutex reloading_;  // whoever starts or stops the Discord bot
  notify::Outbox& outbox_;
  notify::Selection selection_;
  const notify::AlertMailer alertMailer_;
  const notify::DiscordCommands commands_;
  notify::GatewayClient gateway_;
};

}  // namespace wiring
