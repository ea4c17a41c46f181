// The wing of what the panel tells its operator by itself. Each restart of the server makes it anew, on top
// of all other wings.
#pragma once

#include "notify/discord/alerts.h"
#include "notify/discord/commands.h"
#include "notify/discord/gateway.h"
#include "notify/mail/alerts.h"
#include "wiring/wings.h"

namespace wiring {

struct Notify {
  Notify(Wings& wings, const web::Languages& languages);

  // Has both channels told of the events from now on. The bus keeps `self` alive while a message is under
  // way.
  static void Subscribe(const std::shared_ptr<Notify>& self, EventBus& events);

  // Starts or stops the Discord bot, as the settings say now.
  void ReloadDiscord();

  // Gives up the messages that are under way. Nothing is sent afterwards.
  void Stop();

  const notify::EmailService Email;
  const notify::DiscordService Discord;
  const notify::DiscordSources DiscordSources;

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
