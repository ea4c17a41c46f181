// The status report of the Discord channel: the machine, the core, and how many inbounds and clients are
// running out. Thread-safe.
#pragma once

#include "core/service.h"
#include "host/hindrances.h"
#include "host/monitor.h"
#include "host/upkeep/backups.h"
#include "notify/discord/service.h"
#include "notify/report_notes.h"

namespace notify {

// What reports and commands read.
struct DiscordSources {
  const ::Environment& Environment;
  db::Database& Database;
  const store::Settings& Settings;
  core::XrayService& Xray;
  host::Monitor& Monitor;
  const host::Hindrances& Hindrances;
  const host::Backups& Backups;
  const DiscordService& Discord;
  ReportNotes& Notes;
  const Clock Now;
};

// Posts the report and, if the setting "discordBotBackup" is on, a message with a backup.
Result<void> SendReport(const Context& context, const DiscordSources& panel);

// Posts the report on the operator's schedule, unless bot or core are off. Takes at most a minute. A failure
// goes to the log.
void SendScheduledReport(const Context& context, const DiscordSources& panel);

// Makes up for a report that fell into a time without a panel, once however many there were. Otherwise posts
// the rest of one that the panel's end has interrupted. Call it when the panel begins.
void FinishScheduledReport(const Context& context, const DiscordSources& panel);

// Posts the message with a backup of the database and the core's configuration. If that fails, posts the
// reason in its place, and returns it.
Result<void> SendBackup(const Context& context, const DiscordSources& panel, const MessagePayload& message);

// Adds the versions of panel and core, and how busy the machine is.
void AddFigures(Embed& card, const host::Status& status, const Translator& text);

std::string FormatConnections(const host::Status& status);

}  // namespace notify
