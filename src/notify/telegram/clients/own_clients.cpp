#include "notify/telegram/clients/own_clients.h"

#include "base/logger.h"
#include "notify/telegram/clients/client_card.h"
#include "notify/telegram/clients/client_screens.h"
#include "notify/telegram/clients/links.h"
#include "notify/telegram/frame/server_figures.h"
#include "notify/telegram/frame/users.h"
#include "store/traffic/rows.h"

namespace notify::telegram {
namespace {

constexpr std::size_t fewClients = 5;  // up to here their buttons stand one below the other

struct OwnClients {
  std::vector<ClientTraffic> Traffics;
  CardFacts Facts;
};

Result<OwnClients> load(const PanelServices& panel, std::int64_t user) {
  const host::Gate::Pass pass(panel.Gate);
  OwnClients own{.Traffics = TRY(store::GetClientTrafficTgBot(panel.Database, user))};
  own.Facts = LoadCardFacts(panel, own.Traffics);
  return own;
}

Html cards(const Texts& texts, const OwnClients& own, const CardLines& lines) {
  Html text;
  for (const ClientTraffic& client : own.Traffics)
    text += ClientCard(texts, own.Facts, client, lines) + Html("\r\n");
  return text;
}

ButtonRows homeRows(const Texts& texts, const std::vector<ClientTraffic>& clients) {
  if (clients.size() == 1)
    return {{texts.MakeButton("tgbot.buttons.links", "client_sub_links"),
             texts.MakeButton("tgbot.buttons.qrCode", "client_qr_links")}};
  return ClientButtons("client_sub_links", clients, 1);
}

// Opens the links of the user's only client, or a choice among several.
void choose(const Tools& tools, const Press& press, const LinkScreen& screen) {
  const auto own = load(tools.Panel, press.By.User);
  if (!own) {
    tools.Messenger.Notice(press.By.Chat, tools.Texts("tgbot.answers.errorOperation"));
    return;
  }
  const std::vector<ClientTraffic>& clients = own->Traffics;
  if (clients.empty()) return AskToAddUser(tools, press.By);
  if (clients.size() == 1) return screen.Show(tools, press.By, clients[0].Email);
  tools.Screens.Show(press.By.Chat,
                     {.Kind = ScreenKind::Links,
                      .Text = tools.Texts("tgbot.commands.pleaseChoose"),
                      .Rows = ClientButtons(screen.Code, clients, clients.size() <= fewClients ? 1 : 2)});
}

}  // namespace

void AskToAddUser(const Tools& tools, Actor actor) {
  tools.Messenger.Notice(
      actor.Chat, tools.Texts("tgbot.answers.askToAddUserId", {{"TgUserID", std::to_string(actor.User)}}));
}

void ShowOwnClients(const Tools& tools, Actor actor) {
  const auto own = load(tools.Panel, actor.User);
  if (!own || own->Traffics.empty()) return AskToAddUser(tools, actor);
  tools.Screens.Show(actor.Chat, {.Text = cards(tools.Texts, *own, {.Refreshed = true}),
                                  .Rows = homeRows(tools.Texts, own->Traffics),
                                  .IsHome = true});
}

void ShowUsage(const Tools& tools, Actor actor) {
  if (!IsAdmin(tools, actor.User)) return ShowOwnClients(tools, actor);
  const auto own = load(tools.Panel, actor.User);
  if (!own) {
    logger::Warning("Cannot read the clients of a Telegram user: {}", own.error().Text);
    tools.Messenger.Notice(actor.Chat, tools.Texts("tgbot.wentWrong"));
    return;
  }
  if (own->Traffics.empty()) return AskToAddUser(tools, actor);
  tools.Screens.Show(actor.Chat, {.Kind = ScreenKind::Client,
                                  .Text = cards(tools.Texts, *own, {}) + RefreshedOn(tools),
                                  .Rows = ClientRows(tools.Texts, own->Traffics[0].Email)});
}

std::vector<Action> OwnClientActions(const Tools& tools) {
  std::vector<Action> actions = {
      {.Code = "client_traffic", .For = Audience::Clients, .Run = [&tools](const Press& press) {
         tools.Messenger.Answer(press.Query);
         ShowUsage(tools, press.By);
       }}};
  for (const LinkScreen& screen : LinkScreens())
    actions.push_back(
        {.Code = screen.Code, .For = Audience::Clients, .Run = [&tools, &screen](const Press& press) {
           tools.Messenger.Answer(press.Query);
           choose(tools, press, screen);
         }});
  return actions;
}

}  // namespace notify::telegram
