#include "notify/telegram/inbounds.h"

#include "base/logger.h"
#include "base/text.h"
#include "base/time_zone.h"
#include "base/unicode.h"
#include "notify/telegram/client_card.h"
#include "notify/telegram/client_screens.h"
#include "notify/telegram/search.h"
#include "store/directory/rows.h"
#include "store/traffic/rows.h"
#include "store/views/overview.h"

namespace notify::telegram {
namespace {

using store::InboundOverview;

Result<std::vector<InboundOverview>> load(const PanelServices& panel) {
  const host::Gate::Pass pass(panel.Gate);
  auto inbounds = store::GetInboundOverviews(panel.Database);
  if (!inbounds) logger::Warning("GetAllInbounds run failed: {}", inbounds.error().Text);
  return inbounds;
}

// `middle` stands between the traffic and the expiry.
Html describe(const Texts& texts, const InboundOverview& inbound, const Html& middle = {}) {
  const std::string expiry =
      inbound.ExpiryTime == 0 ? texts.Plain("tgbot.unlimited") : FormatTime(inbound.ExpiryTime, TimeZone());
  return texts("tgbot.messages.inbound", {{"Remark", inbound.Remark}}) +
         texts("tgbot.messages.port", {{"Port", std::to_string(inbound.Port)}}) +
         texts("tgbot.messages.traffic", {{"Total", FormatTraffic(inbound.Up + inbound.Down)},
                                          {"Upload", FormatTraffic(inbound.Up)},
                                          {"Download", FormatTraffic(inbound.Down)}}) +
         middle + texts("tgbot.messages.expire", {{"Time", expiry}});
}

Html describeAll(const Tools& tools) {
  const auto inbounds = load(tools.Panel);
  if (!inbounds) return tools.Texts("tgbot.answers.getInboundsFailed");
  Html text;
  for (const InboundOverview& inbound : *inbounds)
    text += describe(tools.Texts, inbound, Html(fmt::format("👥 Clients: {}\r\n", inbound.Clients))) +
            Html("\r\n");
  return text;
}

void show(const Tools& tools, std::int64_t chat, const Html& text) {
  tools.Screens.Show(chat, {.Kind = ScreenKind::Inbounds,
                            .Text = text + tools.Texts("tgbot.messages.inlineHint"),
                            .Rows = {SearchRow(tools, "", "tgbot.buttons.searchInbounds")}});
}

// ---- the clients of one inbound

struct Clients {
  InboundOverview Inbound;
  std::vector<ClientTraffic> Traffics;
  CardFacts Facts;
};

Result<Clients> loadClients(const PanelServices& panel, const InboundOverview& inbound) {
  const host::Gate::Pass pass(panel.Gate);
  const std::vector<std::string> emails = TRY(store::AttachedEmails(panel.Database, inbound.Id));
  Clients clients{.Inbound = inbound,
                  .Traffics = TRY(store::GetActiveClientTraffics(panel.Database, emails, panel.Now()))};
  std::ranges::sort(clients.Traffics, {}, &ClientTraffic::Id);
  clients.Facts = LoadCardFacts(panel, clients.Traffics);
  return clients;
}

// For the code that a choice among the clients of an inbound sends.
void chooseClient(const Tools& tools, const Press& press, std::string_view code) {
  const auto id = ParseInteger(press.Email);
  if (!id) return tools.Messenger.Answer(press.Query, Quoted(press.Email) + " is no number");
  const auto inbounds = load(tools.Panel).value_or(std::vector<InboundOverview>());
  const auto inbound = std::ranges::find(inbounds, *id, &InboundOverview::Id);
  const auto refuse = [&](const char* text) { tools.Messenger.Answer(press.Query, tools.Texts.Plain(text)); };
  if (inbound == inbounds.end()) return refuse("tgbot.answers.getInboundsFailed");
  const auto clients = loadClients(tools.Panel, *inbound);
  if (!clients || clients->Traffics.empty()) return refuse("tgbot.answers.getClientsFailed");

  tools.Messenger.Answer(press.Query);
  ButtonRows rows = ClientButtons(code, clients->Traffics, 1);
  if (rows.size() < clients->Traffics.size())
    rows.push_back(SearchRow(tools, fmt::format("cl {}", *id), "tgbot.buttons.searchClients"));
  tools.Screens.Show(press.By.Chat,
                     {.Kind = ScreenKind::Clients,
                      .Text = describe(tools.Texts, *inbound) + Html("\r\n") +
                              tools.Texts("tgbot.answers.chooseClient", {{"Inbound", inbound->Remark}}),
                      .Rows = std::move(rows)});
}

}  // namespace

void FindInbounds(const Tools& tools, std::int64_t chat, const std::string& text) {
  const auto inbounds = load(tools.Panel);
  if (!inbounds) return (void)tools.Messenger.Send(chat, tools.Texts("tgbot.wentWrong"));
  const std::string wanted = LowerUnicode(text);
  bool isFound = false;
  for (const InboundOverview& inbound : *inbounds) {
    if (!LowerUnicode(inbound.Remark).contains(wanted)) continue;
    isFound = true;
    tools.Messenger.Send(chat, describe(tools.Texts, inbound));
    const auto clients = loadClients(tools.Panel, inbound);
    Html cards;
    if (clients)
      for (const ClientTraffic& client : clients->Traffics)
        cards += ClientCard(tools.Texts, clients->Facts, client, {.Refreshed = true});
    if (!cards.IsEmpty()) tools.Messenger.Send(chat, cards);
  }
  if (!isFound) tools.Messenger.Send(chat, tools.Texts("tgbot.noInbounds"));
}

void ShowInbounds(const Tools& tools, std::int64_t chat) { show(tools, chat, describeAll(tools)); }

std::optional<InboundOverview> FindInbound(const Tools& tools, std::int64_t id) {
  const host::Gate::Pass pass(tools.Panel.Gate);
  return store::FindInboundOverview(tools.Panel.Database, id).value_or(std::nullopt);
}

std::vector<Action> InboundActions(const Tools& tools) {
  const auto list = [&tools](const Press& press) {
    tools.Messenger.Answer(press.Query);
    ShowInbounds(tools, press.By.Chat);
  };
  const auto choose = [&tools](const Press& press) {
    tools.Messenger.Answer(press.Query);
    show(tools, press.By.Chat, tools.Texts("tgbot.answers.chooseInbound"));
  };
  const auto choosing = [&tools](std::string_view code) {
    return [&tools, code](const Press& press) { chooseClient(tools, press, code); };
  };
  return {
      {.Code = "inb", .Run = list},
      {.Code = "inbounds", .Run = list},
      {.Code = "get_inbounds", .Run = list},
      {.Code = "admin_client_qr_links", .Run = choose},
      {.Code = "admin_client_sub_links", .Run = choose},
      {.Code = "admin_client_individual_links", .Run = choose},
      {.Code = "get_clients_for_qr", .HasArguments = true, .Run = choosing("client_qr_links")},
      {.Code = "get_clients_for_sub", .HasArguments = true, .Run = choosing("client_sub_links")},
      {.Code = "get_clients_for_individual",
       .HasArguments = true,
       .Run = choosing("client_individual_links")},
  };
}

}  // namespace notify::telegram
