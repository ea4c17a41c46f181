/*
 * Shows a Telegram user the clients that are his: their cards as a home screen or usage screen,
 * and the way to their links. Each of these reads his clients anew through load, so a button in an
 * old message works on today's clients. With a single client a link button opens the screen at
 * once; with several the user first chooses among buttons, on pages if they don't fit into one
 * message. Buttons without a client's word are handled here, those with one by LinkActions.
 */
#include "notify/telegram/clients/own_clients.h"

#include <numeric>

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "notify/telegram/chat/button_list.h"
#include "notify/telegram/clients/client_card.h"
#include "notify/telegram/clients/client_screens.h"
#include "notify/telegram/frame/server_figures.h"
#include "store/traffic/rows.h"

namespace notify::telegram {
namespace {

constexpr std::size_t fewClients = 5;  // up to here their buttons stand one below the other
constexpr std::size_t clientsPerPage = 30;  // fit into MostButtonBytes, however long their emails
constexpr std::string_view pageCode = "own_clients";  // with the code of a link screen and where to begin

struct OwnClients {
  std::vector<ClientTraffic> Traffics;
  CardFacts Facts;
};

Result<OwnClients> load(const Tools& tools, std::int64_t user) {
  OwnClients own{.Traffics = TRY(store::GetClientTrafficTgBot(tools.Database, user))};
  // The facts are gathered for the rows just read, so Traffics must be filled first.
  own.Facts = LoadCardFacts(tools, own.Traffics);
  return own;
}

Html cards(const Texts& texts, const OwnClients& own) {
  Html text;
  for (const ClientTraffic& client : own.Traffics)
    text += ClientCard(texts, own.Facts, client, {.Advice = true}) + Html("\r\n");
  return text;
}

// Buttons for all clients, or for a page of them if Telegram has no room for all.
ButtonRows choice(std::string_view code, std::span<const ClientTraffic> clients, std::size_t columns,
                  std::size_t from = 0) {
  // Tries all clients first. ClientButtons may return fewer buttons than clients, and the sum over
  // the rows shows whether it did.
  ButtonRows rows = ClientButtons(code, clients, columns);
  const auto add = [](std::size_t count, const ButtonRow& row) { return count + row.size(); };
  if (std::accumulate(rows.begin(), rows.end(), std::size_t{0}, add) == clients.size()) return rows;
  // The start comes from a button and may lie past the end by now, if clients were removed since.
  // The first page is shown then, which also keeps the subtraction below from wrapping around.
  // With 80 clients, a start of 60 gives the last 20, and a start of 90 gives the first 30.
  const std::size_t begin = from < clients.size() ? from : 0;
  const std::size_t size = std::min(clientsPerPage, clients.size() - begin);
  rows = ClientButtons(code, clients.subspan(begin, size), columns);
  // The data names the link screen too, so that turnPage knows what the user was choosing for.
  // This row is added after the count above, which must see client buttons only.
  rows.push_back(PageTurns(fmt::format("{} {}", pageCode, code), begin, clientsPerPage, clients.size()));
  return rows;
}

// The list must not be empty. For a single client the buttons hold the bare code, and choose finds
// the client when they are pressed.
ButtonRows homeRows(const Texts& texts, const std::vector<ClientTraffic>& clients) {
  if (clients.size() == 1)
    return {{texts.MakeButton("tgbot.buttons.links", "client_sub_links"),
             texts.MakeButton("tgbot.buttons.qrCode", "client_qr_links")}};
  return choice("client_sub_links", clients, 1);
}

// Opens the links of the user's only client, or a choice among several.
void choose(const LinkTools& tools, const Press& press, const LinkScreen& screen, std::size_t from = 0) {
  const auto own = load(tools, press.By.User);
  if (!own) return Tell(tools, press.By, "tgbot.answers.errorOperation");
  const std::vector<ClientTraffic>& clients = own->Traffics;
  if (clients.empty()) return AskToAddUser(tools, press.By);
  // Values stays empty, as the link screens use only the id and the email.
  if (clients.size() == 1) return screen.Show(tools, press.By, {clients[0].Id, clients[0].Email});
  // Five clients stand in one column, six in two.
  tools.Screens.Show(press.By,
                     {.Kind = ScreenKind::Links,
                      .Text = tools.Texts("tgbot.commands.pleaseChoose"),
                      .Rows = choice(screen.Code, clients, clients.size() <= fewClients ? 1 : 2, from)});
}

void turnPage(const LinkTools& tools, const Press& press) {
  // The iterator outlives the temporary span, and can be compared with the end of another one,
  // because each call of LinkScreens views the same constant table.
  const auto screen = std::ranges::find(LinkScreens(), press.Arguments.front(), &LinkScreen::Code);
  const auto from = ParseInteger(press.Arguments.back());
  // Button data can be made up, so both words are checked. If there is just one word, it serves as
  // front and back and can't be both a code and a number. A negative start would become a huge one
  // in the cast below.
  if (screen == LinkScreens().end() || !from || *from < 0)
    return tools.Messenger.Answer(press.Query, tools.Texts.Plain("tgbot.answers.errorOperation"));
  tools.Messenger.Answer(press.Query);
  choose(tools, press, *screen, static_cast<std::size_t>(*from));
}

}  // namespace

void AskToAddUser(const Tools& tools, const Actor& actor) {
  tools.Messenger.Notice(
      actor, tools.Texts("tgbot.answers.askToAddUserId", {{"TgUserID", std::to_string(actor.User)}}));
}

void ShowOwnClients(const Tools& tools, const Actor& actor) {
  const auto own = load(tools, actor.User);
  // A failed read ends in the same notice as having no clients; ShowUsage tells the two apart for
  // admins.
  if (!own || own->Traffics.empty()) return AskToAddUser(tools, actor);
  tools.Screens.Show(actor, {.Text = cards(tools.Texts, *own) + RefreshedOn(tools),
                             .Rows = homeRows(tools.Texts, own->Traffics),
                             .IsHome = true});
}

void ShowUsage(const Tools& tools, const Actor& actor) {
  if (!actor.IsAdmin()) return ShowOwnClients(tools, actor);
  const auto own = load(tools, actor.User);
  if (logger::WarnIfFailed(own, "Cannot read the clients of a Telegram user"))
    return Tell(tools, actor, "tgbot.wentWrong");
  if (own->Traffics.empty()) return AskToAddUser(tools, actor);
  // The text has the cards of all his clients, but the buttons act on the first. Index 0 exists
  // because the empty case has returned above.
  tools.Screens.Show(actor, {.Kind = ScreenKind::Client,
                             .Text = cards(tools.Texts, *own) + RefreshedOn(tools),
                             .Rows = ClientRows(tools.Texts, own->Traffics[0].Id)});
}

std::vector<Action> OwnClientActions(const LinkTools& tools) {
  std::vector<Action> actions = {
      {.Code = "client_traffic", .Least = Level::Client, .Run = Showing(tools, ShowUsage)},
      {.Code = pageCode, .HasArguments = true, .Least = Level::Client, .Run = [&tools](const Press& press) {
         turnPage(tools, press);
       }}};
  // LinkActions uses the same codes. ChooseAction keeps them apart by their arguments:
  // "client_qr_links" comes here, "client_qr_links /7" goes there. Setting HasArguments or
  // NamesClient on these would end that.
  for (const LinkScreen& screen : LinkScreens())
    actions.push_back(
        {.Code = screen.Code, .Least = Level::Client, .Run = [&tools, &screen](const Press& press) {
           tools.Messenger.Answer(press.Query);
           choose(tools, press, screen);
         }});
  return actions;
}

}  // namespace notify::telegram
