#include "wiring/bot_fixture.h"

#include "notify/telegram/handlers.h"
#include "standin_telegram/telegram.h"

namespace test {

using namespace notify::telegram;

BotApi::Sources QuickTransport(Telegram& telegram, wiring::Wings& wings) {
  return {.Send =
              [&wings](const Context& context, net::Request request) {
                request.AllowPrivate = true;
                return wings.Outside.Http.Send(context, std::move(request));
              },
          .Egress = [] { return ""; },
          .Pause =
              [&telegram](const Context&, std::chrono::milliseconds time) {
                telegram.Skip(time);
                return true;
              },
          .Telegram = telegram.Url()};
}

Bot::Bot(wiring::Wings& wings, BotApi::Sources transport)
    : notify_(wings, outbox_, memory_, discordReport_),
      toolbox_({}, {.Api = BotApi::New({}, {.Token = Telegram().Token}, std::move(transport)).value(),
                    .Admins = ParseAdminChats("42").value(),
                    .Language = "en-US",
                    .Zone = TimeZone(),
                    .Languages = wings.Languages,
                    .Panel = notify_.TelegramSources,
                    .Memory = memory_}) {}

void Bot::Work() {
  auto updates = Tools.Api.GetUpdates({}, memory_.Inbox.Next.Get(), std::chrono::seconds(0)).value();
  // Stored before handling, so that the next Work() asks only for later updates.
  memory_.Inbox.Next.Set(updates.Next);
  for (Update& update : updates.List) MakeRouter({}, Tools)->Take(std::move(update));
}

}  // namespace test
