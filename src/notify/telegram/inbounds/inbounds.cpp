#include "notify/telegram/inbounds/inbounds.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "notify/figures.h"
#include "notify/telegram/clients/client_card.h"
#include "notify/telegram/clients/client_screens.h"
#include "store/directory/rows.h"
#include "store/traffic/rows.h"
#include "store/views/overview.h"

namespace notify::telegram {
namespace {

using store::InboundOverview;

constexpr std::int64_t mostCards = 50;  // in a chat, Telegram takes about one message a second

Result<std::vector<InboundOverview>> load(db::Handle& database) {
  auto inbounds = store::GetInboundOverviews(database);
  logger::WarnIfFailed(inbounds, "GetAllInbounds run failed");
  return inbounds;
}

Html describeAll(const Tools& tools) {
  const auto inbounds = load(tools.Database);
  if (!inbounds) return tools.Texts("tgbot.answers.getInboundsFailed");
  Html text;
  for (const InboundOverview& inbound : *inbounds)
    text += DescribeInbound(
                tools.Texts, inbound,
                tools.Texts("tgbot.messages.clientsCount", {{"Count", std::to_string(inbound.Clients)}})) +
            Html("\r\n");
  return text;
}

void show(const Tools& tools, const Recipient& chat, const Html& text) {
  tools.Screens.Show(chat, {.Kind = ScreenKind::Inbounds,
                            .Text = text + tools.Texts("tgbot.messages.inlineHint"),
                            .Rows = {SearchRow(tools, "", "tgbot.buttons.searchInbounds")}});
}

// ---- the clients of one inbound

Result<std::vector<ClientTraffic>> loadClients(const Tools& tools, std::int64_t inbound) {
  const std::vector<std::string> emails = TRY(store::AttachedEmails(tools.Database, inbound));
  auto clients = TRY(store::GetActiveClientTraffics(tools.Database, emails, tools.Now()));
  std::ranges::sort(clients, {}, &ClientTraffic::Id);
  return clients;
}

Html cards(const Tools& tools, const std::vector<ClientTraffic>& clients) {
  const CardFacts facts = LoadCardFacts(tools, clients);
  Html text;
  for (const ClientTraffic& client : clients)
    text += ClientCard(tools.Texts, facts, client, {.Refreshed = true});
  return text;
}

// For the code that a choice among the clients of an inbound sends.
void chooseClient(const Tools& tools, const Press& press, std::string_view code) {
  const auto id = ParseInteger(press.Arguments.front());
  const auto inbound = id ? FindInbound(tools, *id) : std::nullopt;
  const auto refuse = [&](const char* text) { tools.Messenger.Answer(press.Query, tools.Texts.Plain(text)); };
  if (!inbound) return refuse("tgbot.answers.getInboundsFailed");
  const auto clients = loadClients(tools, *id);
  if (!clients || clients->empty()) return refuse("tgbot.answers.getClientsFailed");

  tools.Messenger.Answer(press.Query);
  ButtonRows rows = ClientButtons(code, *clients, 1);
  if (rows.size() < clients->size())
    rows.push_back(SearchRow(tools, fmt::format("cl {}", *id), "tgbot.buttons.searchClients"));
  tools.Screens.Show(press.By,
                     {.Kind = ScreenKind::Clients,
                      .Text = DescribeInbound(tools.Texts, *inbound) + Html("\r\n") +
                              tools.Texts("tgbot.answers.chooseClient", {{"Inbound", NameOf(*inbound)}}),
                      .Rows = std::move(rows)});
}

}  // namespace

Html DescribeInbound(const Texts& texts, const InboundOverview& inbound, const Html& middle) {
  const std::string expiry =
      inbound.ExpiryTime == 0 ? texts.Plain("tgbot.unlimited") : texts.Time(inbound.ExpiryTime);
  return texts("tgbot.messages.inbound", {{"Remark", NameOf(inbound)}}) +
         texts("tgbot.messages.port", {{"Port", std::to_string(inbound.Port)}}) +
         texts("tgbot.messages.traffic", {{"Total", FormatAmount(inbound.Up + inbound.Down)},
                                          {"Upload", FormatAmount(inbound.Up)},
                                          {"Download", FormatAmount(inbound.Down)}}) +
         middle + texts("tgbot.messages.expire", {{"Time", expiry}});
}

void FindInbounds(const Tools& tools, const Recipient& chat, const std::string& text) {
  const auto inbounds = load(tools.Database);
  if (!inbounds) return (void)tools.Messenger.Send(chat, tools.Texts("tgbot.wentWrong"));
  const std::string wanted = LowerUnicode(text);
  bool isFound = false;
  for (const InboundOverview& inbound : *inbounds) {
    if (!LowerUnicode(inbound.Remark).contains(wanted)) continue;
    isFound = true;
    const Html description = DescribeInbound(tools.Texts, inbound);
    if (inbound.Clients > mostCards) {
      tools.Messenger.Send(
          chat, description,
          ButtonRows{SearchRow(tools, fmt::format("cl {}", inbound.Id), "tgbot.buttons.searchClients")});
      continue;
    }
    tools.Messenger.Send(chat, description);
    const auto clients = loadClients(tools, inbound.Id);
    if (clients && !clients->empty()) tools.Messenger.Send(chat, cards(tools, *clients));
  }
  if (!isFound) tools.Messenger.Send(chat, tools.Texts("tgbot.noInbounds"));
}

void ShowInbounds(const Tools& tools, const Recipient& chat) { show(tools, chat, describeAll(tools)); }

std::optional<InboundOverview> FindInbound(const Tools& tools, std::int64_t id) {
  return store::FindInboundOverview(tools.Database, id).value_or(std::nullopt);
}

std::vector<Action> InboundActions(const Tools& tools) {
  const auto list = Showing(tools, ShowInbounds);
  const auto choose = Showing(tools, [](const Tools& tools, const Recipient& chat) {
    show(tools, chat, tools.Texts("tgbot.answers.chooseInbound"));
  });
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
