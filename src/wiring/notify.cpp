#include "wiring/notify.h"

#include "base/text/text.h"
#include "base/threads/errand.h"
#include "notify/telegram/reports/reports.h"
#include "store/panel/lead.h"
#include "wiring/outside.h"

namespace wiring {
namespace {

using notify::Channel;

notify::telegram::BotApi::Sources telegramTransport(const Wings& wings) {
  const std::string address =
      AddressOr(wings.Storage.Environment, "TOLVI_TELEGRAM_API", "https://api.telegram.org");
  return {.Send =
              [&http = wings.Outside.Http, address](const Context& context, net::Request request) {
                request.AllowPrivate = request.Url.starts_with(address + "/");  // that one is ours
                return http.Send(context, std::move(request));
              },
          .Egress = wings.Outside.Proxy,
          .Telegram = address};
}

}  // namespace

// It sends from Subscribe until the first Stop. A restart of the server makes another one, while requests may
// keep this one alive for a while. The outbox goes over to the new one, so that only the first Stop may end
// it. Once `life_` has ended, no reload starts a bot: ReloadDiscord and Stop take turns by `reloading_`.
Notify::Notify(Wings& wings, notify::Outbox& outbox, notify::telegram::BotMemory& telegramMemory,
               notify::ReportNotes& discordReport)
    : Email(wings.Storage.Settings, wings.Storage.Now),
      Discord(
          {.Settings = wings.Storage.Settings,
           .Languages = wings.Languages,
           .Http = wings.Outside.Http,
           .Proxy = wings.Outside.Proxy,
           .Now = wings.Storage.Now,
           .Api = AddressOr(wings.Storage.Environment, "TOLVI_DISCORD_API", "https://discord.com/api/v10")}),
      DiscordSources{.Environment = wings.Storage.Environment,
                     .Database = wings.Storage.Database,
                     .Settings = wings.Storage.Settings,
                     .Xray = wings.Core.Xray,
                     .Monitor = wings.Host.Monitor,
                     .Hindrances = wings.Host.Hindrances,
                     .Backups = wings.Upkeep.Backups,
                     .Discord = Discord,
                     .Notes = discordReport,
                     .Now = wings.Storage.Now},
      TelegramSources{.Environment = wings.Storage.Environment,
                      .Database = wings.Storage.Database,
                      .Settings = wings.Storage.Settings,
                      .Xray = wings.Core.Xray,
                      .Monitor = wings.Host.Monitor,
                      .Hindrances = wings.Host.Hindrances,
                      .Backups = wings.Upkeep.Backups,
                      .Links = wings.Subscriptions.Links,
                      .Directory = wings.Changes.Directory,
                      .ClientResets = wings.Changes.ClientResets,
                      .Now = wings.Storage.Now},
      Telegram(wings.Storage.Settings, {.Languages = wings.Languages,
                                        .Panel = TelegramSources,
                                        .Memory = telegramMemory,
                                        .Transport = telegramTransport(wings)}),
      database_(wings.Storage.Database),
      settings_(wings.Storage.Settings),
      outbox_(outbox),
      selection_(settings_, wings.Storage.Now),
      alertMailer_(settings_, wings.Languages, Email),
      commands_(DiscordSources),
      gateway_(settings_,
               {.IsCommand = [this](const auto& message) { return commands_.IsCommand(message); },
                .Answer =
                    [this, &database = wings.Storage.Database](const Context& context, const auto& message) {
                      const Errand errand(database.UntilReplaced());
                      commands_.Answer(context, message);
                    },
                .Proxy = wings.Outside.Proxy},
               {.Url = AddressOr(wings.Storage.Environment, "TOLVI_DISCORD_GATEWAY",
                                 "wss://gateway.discord.gg/?v=10&encoding=json")}) {}

void Notify::Subscribe(const std::shared_ptr<Notify>& self, EventBus& events) {
  self->outbox_.Begin([notify = self.get()](const Context& context, const auto& to, const auto& alert) {
    return notify->send(context, to, alert);
  });
  events.Subscribe("notifier", [self](const Event& event) { self->post(event); });
}

void Notify::post(const Event& event) {
  for (const Channel channel : notify::Channels)
    if (const auto alert = selection_.Choose(channel, event))
      for (const std::string& address : selection_.Recipients(channel))
        outbox_.Post({channel, address}, *alert);
}

Result<void> Notify::send(const Context& context, const notify::Addressee& to,
                          const notify::Alert& alert) const {
  if (!store::Leads(database_)) return {};  // the panel that leads reports to the same people
  switch (to.Channel) {
    case Channel::Telegram: {
      const auto bot = Telegram.Running();
      if (!bot) return Fail("the Telegram bot isn't running");
      return notify::telegram::PostAlert(bot->News, ParseInteger(to.Address).value_or(0), alert);
    }
    case Channel::Discord: return notify::PostAlert(context, Discord, alert);
    case Channel::Mail: return alertMailer_.Send(context, to.Address, alert);
  }
  std::unreachable();
}

void Notify::ReloadDiscord() {
  const LockGuard lock(reloading_);
  if (life_.Ended()) return;
  if (settings_.Get<&AllSetting::DiscordBotEnable>().value_or(false) && store::Leads(database_))
    gateway_.Start();
  else gateway_.Stop();
}

host::Troubles Notify::Troubles() const {
  using host::Part;
  return {{Part::Telegram, Telegram.Trouble()},
          {Part::Discord, gateway_.Refusal()},
          {Part::Mail, Email.Trouble()}};
}

void Notify::Stop() {
  const bool isFirst = !life_.Ended();
  life_.Cancel();
  Telegram.Cancel();
  if (isFirst) outbox_.End();  // later, it may belong to a successor
  const LockGuard lock(reloading_);  // a reload that had begun must not start the bot again
  gateway_.Stop();
}

}  // namespace wiring
