#include "notify/telegram/handlers.h"

#include "notify/telegram/clients/client_screens.h"
#include "notify/telegram/clients/own_clients.h"
#include "notify/telegram/frame/actions.h"
#include "notify/telegram/inbounds/inbounds.h"
#include "notify/telegram/menus/menus.h"
#include "notify/telegram/reports/reports.h"

namespace notify::telegram {
namespace {

template <class Row>
std::vector<Row> join(std::vector<std::vector<Row>> lists) {
  std::vector<Row> all;
  for (auto& list : lists) std::ranges::move(list, std::back_inserter(all));
  return all;
}

void takeInput(const Toolbox& box, const Message& message, const Actor& by, Awaited input) {
  if (input == Awaited::Nothing) TakePickedUsers(box.Clients, message, by);
  else if (!by.IsAdmin()) return;
  else if (input == Awaited::Broadcast) TakeBroadcastInput(box.Broadcast, message, by);
  else TakeWizardInput(box.Wizard, message, by, input);
}

Router::Hooks makeHooks(const Toolbox& box) {
  db::Database& database = box.Handlers.Database;
  return {
      .UntilReplaced = [&database] { return database.UntilReplaced(); },
      .IsClient = [&database](std::int64_t user) { return IsClient(database, user); },
      .FindClient = [&database](const Actor& by, std::int64_t id) { return FindClient(database, by, id); },
      .TakeMarker = [&box](const Message& message,
                           const Actor& by) { return TakeMarker(box.Wizard, message, by); },
      .Search = [&box](const InlineQuery& query, Level level) { AnswerSearch(box.Handlers, query, level); },
      .TakeInput = [&box](const Message& message, const Actor& by,
                          Awaited input) { takeInput(box, message, by, input); }};
}

}  // namespace

std::vector<Command> AllCommands(const Toolbox& box) {
  return join<Command>({UserCommands(box), BroadcastCommands(box.Broadcast)});
}

std::vector<Action> AllActions(const Toolbox& box) {
  const Tools& tools = box.Handlers;
  return join<Action>({HomeActions(tools), ReportActions(box.Reports), InboundActions(tools),
                       MaintenanceActions(box.Maintenance), ClientActions(box.Clients),
                       LinkActions(box.Links), OwnClientActions(box.Links), BackupActions(box.News),
                       SearchActions(tools), WizardActions(box.Wizard), BroadcastActions(box.Broadcast)});
}

std::unique_ptr<Router> MakeRouter(const Context& life, const Toolbox& box) {
  return std::make_unique<Router>(life, box.Routing, makeHooks(box), AllCommands(box), AllActions(box));
}

}  // namespace notify::telegram
