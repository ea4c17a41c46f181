/*
 * Carries out the commands that users type, and lists them with the least level that each needs.
 * The router compares that level before it calls Run, so the functions look at the level again
 * only where one command does different things for different people. They check the arguments and
 * leave the screens to other modules.
 */
#include "notify/telegram/clients/client_screens.h"
#include "notify/telegram/clients/own_clients.h"
#include "notify/telegram/frame/actions.h"
#include "notify/telegram/handlers.h"
#include "notify/telegram/inbounds/inbounds.h"
#include "notify/telegram/menus/menus.h"
#include "notify/telegram/reports/reports.h"

namespace notify::telegram {
namespace {

void start(const InviteTools& tools, const BroadcastTools& broadcast, const CommandCall& call) {
  // An invite that was accepted or answered goes on to the home screen below; after too many tries
  // nothing more happens here.
  if (!call.Arguments.empty() && !AcceptInvite(tools, call)) return;
  // The level was found before AcceptInvite ran, so a sender whom the invite has just bound still
  // counts as a guest in the call. The database is asked again for that reason.
  if (call.By.Level == Level::Guest && !IsClient(tools.Database, call.By.User))
    return AskToAddUser(tools, call.By);
  ForgetBroadcastPrompt(broadcast, call.By);
  ShowHome(tools, call.By);
}

void tellId(const Tools& tools, const CommandCall& call) {
  tools.Messenger.Notice(call.By,
                         tools.Texts("tgbot.commands.getID", {{"ID", std::to_string(call.Source.From.Id)}}));
}

void help(const Tools& tools, const CommandCall& call) {
  tools.Messenger.Notice(call.By, tools.Texts("tgbot.commands.help") +
                                      tools.Texts(call.By.IsAdmin() ? "tgbot.commands.helpAdminCommands"
                                                                    : "tgbot.commands.helpClientCommands"));
}

void status(const ReportTools& tools, const CommandCall& call) {
  if (call.By.IsAdmin()) ShowServer(tools, call.By);
  else Tell(tools, call.By, "tgbot.commands.statusOk");
}

void usage(const Tools& tools, const CommandCall& call) {
  // Arguments of anyone but an admin are ignored, so "/usage anna" shows a client his own cards
  // and never those of anna.
  if (call.By.IsAdmin() && !call.Arguments.empty()) ShowClient(tools, call.By, call.Arguments[0]);
  else ShowUsage(tools, call.By);
}

void inbound(const Tools& tools, const CommandCall& call) {
  if (call.Arguments.empty()) Tell(tools, call.By, "tgbot.commands.unknown");
  else FindInbounds(tools, call.By, call.Arguments[0]);
}

void restart(const Tools& tools, const CommandCall& call) {
  // Only the bare command restarts. After "/restart now" the core keeps running, and the sender
  // reads how the command is used.
  if (call.Arguments.empty()) tools.Messenger.Notice(call.By, RestartCore(tools));
  else
    tools.Messenger.Notice(
        call.By, tools.Texts("tgbot.commands.unknown") + tools.Texts("tgbot.commands.restartUsage"));
}

void clearAll(const Tools& tools, const CommandCall& call) { AskToResetTraffic(tools, call.By); }

}  // namespace

std::vector<Command> UserCommands(const Toolbox& box) {
  // Makes a Run of a function that takes tools and a call. The tools are kept by reference, so
  // they must be members of the box and not temporaries; run is copied, since the parameter is
  // gone when the lambda is called. The start command needs two sets of tools and is bound by
  // hand.
  const auto with = [](const auto& tools, auto run) {
    return [&tools, run](const CommandCall& call) { run(tools, call); };
  };
  // Guests need "start" to use an invite and "id" to learn the number that an admin asks for.
  // Commands without a Least are for admins, by the default in Command.
  return {{.Name = "start",
           .Least = Level::Guest,
           .Run = [&box](const CommandCall& call) { start(box.Invites, box.Broadcast, call); }},
          {.Name = "id", .Least = Level::Guest, .Run = with(box.Handlers, tellId)},
          {.Name = "help", .Least = Level::Client, .Run = with(box.Handlers, help)},
          {.Name = "status", .Least = Level::Client, .Run = with(box.Reports, status)},
          {.Name = "usage", .Least = Level::Client, .Run = with(box.Handlers, usage)},
          {.Name = "inbound", .Run = with(box.Handlers, inbound)},
          {.Name = "restart", .Run = with(box.Handlers, restart)},
          {.Name = "clearall", .Run = with(box.Handlers, clearAll)}};
}

}  // namespace notify::telegram
