#include "notify/telegram/handlers.h"

#include "notify/telegram/clients/client_actions.h"
#include "notify/telegram/clients/client_screens.h"
#include "notify/telegram/clients/links.h"
#include "notify/telegram/clients/own_clients.h"
#include "notify/telegram/commands.h"
#include "notify/telegram/frame/users.h"
#include "notify/telegram/inbounds/inbounds.h"
#include "notify/telegram/inbounds/search.h"
#include "notify/telegram/inbounds/wizard.h"
#include "notify/telegram/menus/broadcast.h"
#include "notify/telegram/menus/home.h"
#include "notify/telegram/menus/maintenance.h"
#include "notify/telegram/reports/backup.h"
#include "notify/telegram/reports/reports.h"

namespace notify::telegram {
namespace {

template <class Row>
std::vector<Row> join(std::vector<std::vector<Row>> lists) {
  std::vector<Row> all;
  for (auto& list : lists) std::ranges::move(list, std::back_inserter(all));
  return all;
}

void takeInput(const Tools& tools, const Message& message, Awaited input, Level level) {
  if (input == Awaited::Nothing) TakePickedUsers(tools, message, level);
  else if (level != Level::Admin) return;
  else if (input == Awaited::Broadcast) TakeBroadcastInput(tools, message);
  else TakeWizardInput(tools, message, input);
}

Router::Hooks makeHooks(const Tools& tools) {
  return {.UntilReplaced = [&tools] { return tools.Panel.Database.UntilReplaced(); },
          .IsClient = [&tools](std::int64_t user) { return IsClient(tools, user); },
          .OwnsClient = [&tools](std::int64_t user,
                                 const std::string& email) { return OwnsClient(tools, user, email); },
          .TakeMarker = [&tools](const Message& message,
                                 Level level) { return TakeMarker(tools, message, level); },
          .Search = [&tools](const InlineQuery& query, Level level) { AnswerSearch(tools, query, level); },
          .TakeInput = [&tools](const Message& message, Awaited input,
                                Level level) { takeInput(tools, message, input, level); }};
}

}  // namespace

std::vector<Command> AllCommands(const Tools& tools) {
  return join<Command>({UserCommands(tools), BroadcastCommands(tools)});
}

std::vector<Action> AllActions(const Tools& tools) {
  return join<Action>({HomeActions(tools), ReportActions(tools), InboundActions(tools),
                       MaintenanceActions(tools), ClientActions(tools), LinkActions(tools),
                       OwnClientActions(tools), BackupActions(tools), SearchActions(tools),
                       WizardActions(tools), BroadcastActions(tools)});
}

std::unique_ptr<Router> MakeRouter(const Tools& tools) {
  Router::Sources sources{.Api = tools.Api,
                          .Texts = tools.Texts,
                          .Messenger = tools.Messenger,
                          .BriefMessenger = tools.BriefMessenger,
                          .Screens = tools.Screens,
                          .Inputs = tools.Inputs,
                          .Drafts = tools.Drafts,
                          .Admins = tools.Admins,
                          .Inbox = tools.Memory.Inbox};
  return std::make_unique<Router>(tools.Life, std::move(sources), makeHooks(tools), AllCommands(tools),
                                  AllActions(tools));
}

}  // namespace notify::telegram
