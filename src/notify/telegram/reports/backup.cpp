#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/threads/parallel.h"
#include "core/program/executable.h"
#include "notify/figures.h"
#include "notify/telegram/chat/limits.h"
#include "notify/telegram/frame/server_figures.h"
#include "notify/telegram/reports/reports.h"

namespace notify::telegram {
namespace {

constexpr std::chrono::milliseconds beforeConfig(500);
constexpr const char* backupFailed = "tgbot.messages.backupFailed";
constexpr int chatsAtOnce = 4;  // one that must wait holds up no other

Result<host::BackupFile> makeBackup(const BackupTools& tools) {
  auto backup = tools.Backups.GetDb(tools.Life, "");
  if (!backup) logger::Error("Error in getting db backup: {}", backup.error().Text);
  return backup;
}

Html heading(const BackupTools& tools) {
  return tools.Texts("tgbot.messages.hostname", {{"Hostname", HostName()}}) +
         tools.Texts("tgbot.messages.backupTime", {{"Time", CurrentTime(tools)}});
}

// Returns whether the database was sent.
bool send(const BackupTools& tools, const Recipient& chat, const host::BackupFile& backup,
          const Html& caption) {
  if (!tools.Messenger.Document(chat, {.Name = backup.Name, .Path = backup.Path}, caption)) return false;
  tools.Messenger.Pause(beforeConfig);
  const std::string config = core::GetConfigPath(tools.Environment);
  if (Exists(config)) tools.Messenger.Document(chat, {.Name = "config.json", .Path = config}, {});
  else logger::Warning("Cannot read the Xray config for the backup: there is none at {}", config);
  return true;
}

// The caption holds only the beginning of the summary.
void answer(const BackupTools& tools, const Press& press) {
  tools.Messenger.Answer(press.Query);
  const Html summary = heading(tools) + Html("\r\n\r\n") + DepleteReport(tools, ReadMargin(tools.Settings));
  const Html caption = TrimCaption(summary, LongestCaption);
  const auto backup = makeBackup(tools);
  if (!backup) Tell(tools, press.By, backupFailed);
  if (!backup || !send(tools, press.By, *backup, caption)) return;
  const std::string rest = Trim(PlainText(summary).substr(PlainText(caption).size()));
  if (!rest.empty()) tools.Messenger.Notice(press.By, Html(rest));
}

}  // namespace

void SendBackups(const BackupTools& tools, const std::vector<std::int64_t>& chats,
                 const std::function<void(std::int64_t chat)>& sent) {
  const auto backup = makeBackup(tools);
  const Html summary = heading(tools) + Html("\r\n\r\n") + DepleteReport(tools, ReadMargin(tools.Settings));
  Parallel(chats.size(), chatsAtOnce, [&](std::size_t i) {
    const Recipient to{chats[i], Patience::News};
    if (tools.Life.Ended()) return;
    if (!backup) Tell(tools, to, backupFailed);
    if (!backup || send(tools, to, *backup, summary)) sent(to.Chat);
  });
}

void SendBackupToAdmins(const BackupTools& tools) {
  SendBackups(tools, tools.Admins.Ids, [](std::int64_t) {});
}

std::vector<Action> BackupActions(const BackupTools& tools) {
  const auto run = [&tools](const Press& press) { answer(tools, press); };
  return {{.Code = "bkp", .Run = run}, {.Code = "get_backup", .Run = run}};
}

}  // namespace notify::telegram
