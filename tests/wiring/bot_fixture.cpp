#include "wiring/bot_fixture.h"

#include "notify/telegram/handlers.h"
#include "standin_telegram/telegram.h"

namespace test {

using namespace notify::telegram;

Bot::Bot(wiring::Wings& wings, const web::Languages& languages, BotApi::Sources transport)
    : notify_(wings, languages, memory_),
      toolbox_({}, {.Api = BotApi::New({}, {.Token = Telegram().Token}, std::move(transport)).value(),
                    .Admins = ParseAdminChats("42").value(),
                    .Language = "en-US",
                    .Languages = languages,
                    .Panel = notify_.TelegramSources,
                    .Memory = memory_}) {}

void Bot::Work() {
  auto updates = Tools.Api.GetUpdates({}, memory_.Inbox.Next(), std::chrono::seconds(0)).value();
  memory_.Inbox.SetNext(updates.Next);
  for (Update& update : updates.List) MakeRouter(Tools)->Take(std::move(update));
}

}  // namespace test
