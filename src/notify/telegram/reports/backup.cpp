#include "notify/telegram/reports/backup.h"

#include <filesystem>

#include "base/logger.h"
#include "base/text.h"
#include "core/program/executable.h"
#include "notify/figures.h"
#include "notify/telegram/frame/server_figures.h"
#include "notify/telegram/reports/reports.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::milliseconds beforeConfig(500);
constexpr std::chrono::seconds betweenChats(1);

Result<host::BackupFile> makeBackup(const Tools& tools) {
  auto backup = tools.Panel.Backups.GetDb(tools.Life, "");
  if (!backup) logger::Error("Error in getting db backup: {}", backup.error().Text);
  return backup;
}

Html heading(const Tools& tools) {
  return tools.Texts("tgbot.messages.hostname", {{"Hostname", HostName()}}) +
         tools.Texts("tgbot.messages.backupTime", {{"Time", CurrentTime(tools)}});
}

void tellFailure(const Tools& tools, std::int64_t chat) {
  tools.Messenger.Notice(chat, tools.Texts("tgbot.messages.backupFailed"));
}

// Returns whether the database was sent.
bool send(const Tools& tools, std::int64_t chat, const host::BackupFile& backup, const Html& caption) {
  if (!tools.Messenger.Document(chat, {.Name = backup.Name, .Path = backup.Path}, caption)) return false;
  tools.Api.Pause(tools.Life, beforeConfig);
  const std::string config = core::GetConfigPath(tools.Panel.Environment);
  if (std::error_code error; std::filesystem::exists(config, error))
    tools.Messenger.Document(chat, {.Name = "config.json", .Path = config}, {});
  else logger::Warning("Cannot read the Xray config for the backup: there is none at {}", config);
  return true;
}

// The caption holds only the beginning of the summary.
void answer(const Tools& tools, const Press& press) {
  tools.Messenger.Answer(press.Query);
  const Html summary = heading(tools) + Html("\r\n\r\n") + DepleteReport(tools);
  const Html caption = TrimCaption(summary, LongestCaption);
  const auto backup = makeBackup(tools);
  if (!backup) tellFailure(tools, press.By.Chat);
  if (!backup || !send(tools, press.By.Chat, *backup, caption)) return;
  const std::string rest = Trim(PlainText(summary).substr(PlainText(caption).size()));
  if (!rest.empty()) tools.Messenger.Notice(press.By.Chat, Html(rest));
}

}  // namespace

void SendBackupToAdmins(const Tools& tools) {
  const auto backup = makeBackup(tools);
  const Html summary = heading(tools) + Html("\r\n\r\n") + DepleteReport(tools);
  bool isFirst = true;
  for (const std::int64_t chat : tools.Admins.Ids) {
    if (!std::exchange(isFirst, false)) tools.Api.Pause(tools.Life, betweenChats);
    if (tools.Life.Ended()) return;
    if (backup) send(tools, chat, *backup, summary);
    else tellFailure(tools, chat);
  }
}

std::vector<Action> BackupActions(const Tools& tools) {
  const auto run = [&tools](const Press& press) { answer(tools, press); };
  return {{.Code = "bkp", .Run = run}, {.Code = "get_backup", .Run = run}};
}

}  // namespace notify::telegram
