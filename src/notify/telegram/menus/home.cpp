#include "base/logging/logger.h"
#include "base/process/version.h"
#include "model/traffic/moved.h"
#include "notify/figures.h"
#include "notify/telegram/clients/own_clients.h"
#include "notify/telegram/frame/server_figures.h"
#include "notify/telegram/menus/menus.h"
#include "store/views/client_search.h"
#include "store/views/overview.h"

namespace notify::telegram {
namespace {

struct Totals {
  std::int64_t Inbounds = 0;
  std::int64_t Clients = 0;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
};

Totals count(db::Handle& database) {
  const auto inbounds = store::GetInboundOverviews(database);
  if (logger::WarnIfFailed(inbounds, "Unable to load inbounds for the menu")) return {};
  const auto clients = store::CountClients(database);
  logger::WarnIfFailed(clients, "Unable to count the clients for the menu");
  Totals totals{.Inbounds = std::ssize(*inbounds), .Clients = clients.value_or(0)};
  for (const store::InboundOverview& inbound : *inbounds) AddMoved(totals, inbound);
  return totals;
}

Html summary(const Tools& tools) {
  const Texts& texts = tools.Texts;
  const Totals totals = count(tools.Database);
  return texts("tgbot.messages.hostname", {{"Hostname", HostName()}}) +
         texts("tgbot.messages.version", {{"Version", GetPanelVersion()}}) +
         texts("tgbot.messages.inboundsCount", {{"Count", std::to_string(totals.Inbounds)}}) +
         texts("tgbot.messages.clientsCount", {{"Count", std::to_string(totals.Clients)}}) +
         texts("tgbot.messages.onlinesCount", {{"Count", std::to_string(CountOnlineClients(tools.Xray))}}) +
         texts("tgbot.messages.traffic", {{"Total", FormatAmount(totals.Up + totals.Down)},
                                          {"Upload", FormatAmount(totals.Up)},
                                          {"Download", FormatAmount(totals.Down)}});
}

// ---- menus

struct Entry {
  std::string_view label;
  std::string_view code;
  bool changes = false;  // something, at once
};
struct Menu {
  std::string_view name;
  std::vector<Entry> entries;
};

const std::vector<Menu>& menus() {
  static const std::vector<Menu> all = {
      {"server",
       {{"tgbot.buttons.serverUsage", "srv"},
        {"tgbot.buttons.getInbounds", "inb"},
        {"tgbot.buttons.onlines", "onl"}}},
      {"clients",
       {{"tgbot.buttons.allClients", "cli"},
        {"tgbot.buttons.addClient", "addc"},
        {"tgbot.buttons.broadcast", "bc"}}},
      {"traffic", {{"tgbot.buttons.SortedTrafficUsageReport", "rep"}, {"tgbot.buttons.depleteSoon", "dep"}}},
      {"maintenance",
       {{"tgbot.buttons.dbBackup", "bkp"},
        {"tgbot.buttons.getBanLogs", "ban"},
        {"tgbot.buttons.restartXray", "xray_restart", true},
        {"tgbot.buttons.ResetAllTraffics", "rst_all"}}},
  };
  return all;
}

void showMenu(const Tools& tools, const Recipient& chat, const Menu& menu) {
  ButtonRows rows;
  for (const auto& [label, code, changes] : menu.entries) {
    const std::string data(code);
    rows.push_back({tools.Texts.MakeButton(label, changes ? data + " #" + tools.Cards.Of({data}) : data)});
  }
  rows.push_back({tools.Texts.MakeButton("tgbot.buttons.back", std::string(HomeData))});
  tools.Screens.Show(chat, {.Text = tools.Texts(fmt::format("tgbot.messages.category_{}", menu.name)),
                            .Rows = std::move(rows)});
}

}  // namespace

ButtonRows HomeRows(const Texts& texts) {
  return {{texts.MakeButton("tgbot.buttons.catServer", "cat:server"),
           texts.MakeButton("tgbot.buttons.catClients", "cat:clients")},
          {texts.MakeButton("tgbot.buttons.catTraffic", "cat:traffic"),
           texts.MakeButton("tgbot.buttons.catMaintenance", "cat:maintenance")},
          {texts.MakeButton("tgbot.buttons.refresh", std::string(HomeData))}};
}

void ShowHome(const Tools& tools, const Actor& actor) {
  if (!actor.IsAdmin()) return ShowOwnClients(tools, actor);
  tools.Screens.Show(actor, {.Text = summary(tools), .Rows = HomeRows(tools.Texts)});
}

void ShowMaintenance(const Tools& tools, const Recipient& chat) { showMenu(tools, chat, menus()[3]); }

std::vector<Action> HomeActions(const Tools& tools) {
  const auto turning = [&tools](int step) {
    return [&tools, step](const Press& press) {
      const bool isKnown = tools.Screens.TurnPage(press.By, step);
      tools.Messenger.Answer(press.Query, isKnown ? "" : tools.Texts.Plain("tgbot.noQuery"));
    };
  };
  const auto showing = [&tools](const Menu& menu) {
    return Showing(tools, [&menu](auto& tools, const Recipient& chat) { showMenu(tools, chat, menu); });
  };
  return {
      {.Code = HomeData, .Least = Level::Client, .Run = Showing(tools, ShowHome)},
      {.Code = "hide",
       .Least = Level::Guest,
       .Run = [&tools](const Press& press) { tools.Screens.Hide(press.By, press.Query); }},
      {.Code = "cat:server", .Run = showing(menus()[0])},
      {.Code = "cat:clients", .Run = showing(menus()[1])},
      {.Code = "cat:traffic", .Run = showing(menus()[2])},
      {.Code = "cat:maintenance", .Run = showing(menus()[3])},
      {.Code = "act", .Run = showing(menus()[3])},
      {.Code = PreviousPageData, .Least = Level::Client, .Run = turning(-1)},
      {.Code = NextPageData, .Least = Level::Client, .Run = turning(1)},
      {.Code = NoData,
       .Least = Level::Client,
       .Run = [&tools](const Press& press) { tools.Messenger.Answer(press.Query); }},
  };
}

}  // namespace notify::telegram
