#include <filesystem>

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/threads/tasks.h"
#include "notify/figures.h"
#include "notify/telegram/frame/server_figures.h"
#include "notify/telegram/menus/menus.h"

namespace notify::telegram {
namespace {

constexpr std::string_view resetAllCode = "reset_all_traffics_c";

void sendBanLog(const MaintenanceTools& tools, const Recipient& chat) {
  const std::string path = tools.Environment.GetLogFolder() + "/koripl-banned.prev.log";
  tools.Messenger.Notice(chat,
                         tools.Texts("tgbot.messages.hostname", {{"Hostname", HostName()}}) +
                             tools.Texts("tgbot.messages.datetime", {{"DateTime", CurrentTime(tools)}}));
  std::error_code missing;
  if (std::filesystem::file_size(path, missing) == 0 || missing) Tell(tools, chat, "tgbot.noResult");
  else tools.Messenger.Document(chat, {.Name = "koripl-banned.prev.log", .Path = path}, {});
}

// Returns the report.
Html resetAll(changes::ClientResets& resets, const Texts& texts) {
  const auto reset = resets.ResetAllClientTraffics({});
  if (reset) return texts("tgbot.messages.FinishProcess");
  logger::Warning("Telegram bot: traffic reset: {}", Trim(reset.error().Text));
  return texts("tgbot.commands.restartFailed", {{"Error", Trim(reset.error().Text)}});
}

// In the background, so that a reload of the bot doesn't end it halfway.
void resetAllTraffic(const MaintenanceTools& tools, const Press& press) {
  std::atomic<bool>& isResetting = tools.IsResetting;
  if (isResetting.exchange(true)) return;
  const auto run = [&isResetting, &resets = tools.Resets, &notices = tools.Notices, texts = tools.Texts,
                    api = tools.Api, now = tools.Now, by = press.By](const Context& life) {
    Html report;
    RunGuarded("traffic reset", [&] { report = resetAll(resets, texts); });
    isResetting = false;
    const Messenger messenger(life, {.Api = *api, .Texts = texts, .Notices = notices, .Clock = now});
    messenger.Notice(by, report);
  };
  if (!tools.Background.Start("traffic reset", run)) isResetting = false;
}

}  // namespace

Html RestartCore(const Tools& tools) {
  if (!tools.Xray.IsXrayRunning()) return tools.Texts("tgbot.commands.xrayNotRunning");
  const auto restarted = tools.Xray.RestartXray(core::Force::Yes);
  if (restarted) return tools.Texts("tgbot.commands.restartSuccess");
  logger::Warning("Xray restart failed: {}", restarted.error().Text);
  return tools.Texts("tgbot.commands.restartFailed", {{"Error", restarted.error().Text}});
}

void AskToResetTraffic(const Tools& tools, const Recipient& chat) {
  tools.Screens.Show(
      chat, {.Text = tools.Texts("tgbot.messages.AreYouSure"),
             .Rows = {{tools.Texts.MakeButton(
                 "tgbot.buttons.confirmResetTraffic",
                 fmt::format("{} #{}", resetAllCode, tools.Cards.Of({std::string(resetAllCode)})))}}});
}

std::vector<Action> MaintenanceActions(const MaintenanceTools& tools) {
  const auto cancelReset = [](const Tools& tools, const Recipient& chat) {
    tools.Screens.Show(chat, {.Text = tools.Texts("tgbot.messages.cancel"), .Rows = HomeRows(tools.Texts)});
  };
  return {
      {.Code = "ban", .Run = Showing(tools, sendBanLog)},
      {.Code = "get_banlogs", .Run = Showing(tools, sendBanLog)},
      {.Code = "xray_restart",
       .Change = [&tools](const Press&) { return PlainText(RestartCore(tools)); },
       .Show = [&tools](const Press& press) { ShowMaintenance(tools, press.By); }},
      {.Code = "rst_all", .Run = Showing(tools, AskToResetTraffic)},
      {.Code = "reset_all_traffics", .Run = Showing(tools, AskToResetTraffic)},
      {.Code = resetAllCode,
       .Change =
           [&tools](const Press& press) {
             resetAllTraffic(tools, press);
             return "";
           },
       .Show = [&tools](const Press& press) { ShowHome(tools, press.By); }},
      {.Code = "reset_all_traffics_cancel", .Run = Showing(tools, cancelReset)},
  };
}

}  // namespace notify::telegram
