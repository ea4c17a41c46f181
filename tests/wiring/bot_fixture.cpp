#include "wiring/bot_fixture.h"

#include "standin_telegram/telegram.h"

namespace test {

using namespace notify::telegram;

Bot::Bot(wiring::Wings& wings, const web::Languages& languages, BotApi::Sources transport)
    : notify_(wings, languages, memory_),
      admins_(ParseAdminChats("42").value()),
      texts_(languages, "en-US"),
      api_(BotApi::New({}, {.Token = Telegram().Token}, std::move(transport)).value()),
      messenger_(life_,
                 {.Api = *api_, .Texts = texts_, .Notices = memory_.Notices, .Clock = wings.Storage.Now}),
      screens_(life_, {.Api = *api_,
                       .Texts = texts_,
                       .Messenger = messenger_,
                       .Memory = memory_.Screens,
                       .Clock = wings.Storage.Now}),
      inputs_(wings.Storage.Now),
      Tools{.Life = life_,
            .Api = *api_,
            .SharedApi = api_,
            .Texts = texts_,
            .Messenger = messenger_,
            .Screens = screens_,
            .Inputs = inputs_,
            .Drafts = drafts_,
            .Broadcasts = broadcasts_,
            .Admins = admins_,
            .Panel = notify_.TelegramSources,
            .Memory = memory_} {}

void Bot::Work() {
  auto updates = api_->GetUpdates({}, next_, std::chrono::seconds(0)).value();
  next_ = updates.Next;
  for (Update& update : updates.List) {
    Router router(life_,
                  {.Api = *api_,
                   .Texts = texts_,
                   .Messenger = messenger_,
                   .Screens = screens_,
                   .Inputs = inputs_,
                   .Drafts = drafts_,
                   .Admins = admins_},
                  AllHooks(Tools), AllCommands(Tools), AllActions(Tools));
    router.Take(std::move(update));
  }
}

}  // namespace test
