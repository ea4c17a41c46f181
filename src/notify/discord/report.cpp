/*
 * Builds the status report and sends it with the backup, on request through SendReport or by
 * schedule. The scheduled way keeps the parts still to be sent in `panel.Notes`: sendAll begins an
 * entry, and sendRest sends the parts, crosses them off and gives up the remainder. If the panel
 * ends in between, FinishScheduledReport can take up what is left. SendReport leaves the notes
 * alone.
 */
#include "notify/discord/report.h"

#include <filesystem>

#include "base/logging/logger.h"
#include "base/process/version.h"
#include "base/text/text.h"
#include "core/program/executable.h"
#include "notify/figures.h"
#include "store/panel/lead.h"
#include "store/traffic/rows.h"
#include "store/views/overview.h"

namespace notify {
namespace {

struct Counts {
  Tally Inbounds;
  Tally Clients;
};

// Either both tallies are complete or the caller gets an error, as each failed read returns at
// once.
Result<Counts> count(const DiscordSources& panel) {
  const Margin margin = ReadMargin(panel.Settings);
  // Rounds down to the full second: 1,700,000,123,456 becomes 1,700,000,123,000. Clients are read
  // and both tallies judged by this same moment.
  const UnixMs now = panel.Now() / 1000 * 1000;
  Counts counts;
  for (const auto& inbound : TRY(store::GetInboundOverviews(panel.Database)))
    counts.Inbounds.Add(inbound, margin, now);
  for (const ClientTraffic& client : TRY(store::GetAttachedClientTraffics(panel.Database, now)))
    counts.Clients.Add(client, margin, now);
  return counts;
}

std::string told(const Tally& count, const Translator& text) {
  return text("discord.values.counts", {{"Total", std::to_string(count.Total)},
                                        {"Depleting", std::to_string(count.RunningOut)},
                                        {"Disabled", std::to_string(count.Disabled)}});
}

std::string trafficOf(const host::Status& status, const Translator& text) {
  // The binding names all members in their declared order. Adding one to the struct stops this
  // from compiling, but swapping two would silently swap the figures.
  const auto& [sent, received, packetsSent, packetsReceived] = status.NetTraffic;
  return text("discord.values.traffic", {{"Up", FormatAmount(sent)},
                                         {"Down", FormatAmount(received)},
                                         {"Total", FormatAmount(sent + received)}});
}

std::string uptimeOf(const host::Status& status, const Translator& text) {
  if (!status.MetricAvailable("uptime")) return "—";
  // Full days, then the full hours of the remainder: 100,000 s are 1 day and 3 hours; the minutes
  // are dropped.
  return text("discord.values.uptime", {{"Days", std::to_string(status.Uptime / 86'400)},
                                        {"Hours", std::to_string(status.Uptime % 86'400 / 3600)}});
}

Embed buildReport(const DiscordSources& panel) {
  const Translator text = panel.Discord.Texts();
  const host::Status status = panel.Monitor.CurrentStatus();
  const auto counts = count(panel);
  logger::WarnIfFailed(counts, "Discord report: unable to load inbounds");
  // If the counts couldn't be loaded, the report still goes out, with those of a fresh Counts. The
  // reference keeps the temporary alive until the end of the function.
  const auto& [inbounds, clients] = counts.value_or(Counts());
  const InterfaceAddresses addresses = GetInterfaceAddresses(LoopbackInterface::Skip);
  const std::string host = HostName("korvo");
  const std::string schedule = panel.Settings.Get<&AllSetting::DiscordRunTime>().value_or("");

  Embed report = panel.Discord.NewEmbed(text, text("discord.report.title"), Color::Blue);
  report.Description = text("discord.report.summary", {{"Host", host}});
  report.Footer = text("discord.report.footer", {{"RunTime", schedule.empty() ? "@daily" : schedule}});
  const auto add = [&](const char* name, const std::string& value, bool isInline = true) {
    report.Fields.push_back(CleanField(text(name), value, isInline));
  };
  add("host", host);
  AddFigures(report, status, text);
  add("discord.fields.networkTraffic", trafficOf(status, text), false);
  add("pages.index.historyTabConnections", FormatConnections(status));
  add("pages.index.historyTitleOnline", std::to_string(CountOnlineClients(panel.Xray)));
  add("tgbot.inbounds", told(inbounds, text), false);
  add("clients", told(clients, text), false);
  if (!addresses.V4.empty()) add("IPv4", Join(addresses.V4, ", "));
  if (!addresses.V6.empty()) add("IPv6", Join(addresses.V6, ", "));
  return report;
}

Result<void> sendSummary(const Context& context, const DiscordSources& panel) {
  return panel.Discord.SendMessage(context, {.Embeds = {buildReport(panel)}});
}

Result<void> sendFiles(const Context& context, const DiscordSources& panel, const MessagePayload& message) {
  // Without the database there is nothing to send, so its error ends the function. The
  // configuration below is optional.
  const host::BackupFile database = TRY(panel.Backups.GetDb(context, ""));
  std::vector<FileAttachment> files = {{database.Name, database.Path}};
  const std::string config = core::GetConfigPath(panel.Environment);
  std::error_code missing;
  // On an error file_size returns the largest possible number, which is above zero, so the error
  // code must be checked as well, and after the call. A configuration that is absent or empty is
  // left out.
  if (std::filesystem::file_size(config, missing) > 0 && !missing) files.push_back({"config.json", config});
  return panel.Discord.SendMessageWithFiles(context, message, files);
}

// A setting that can't be read counts as off. The core must be running too.
bool isOn(const DiscordSources& panel) {
  return panel.Settings.Get<&AllSetting::DiscordBotEnable>().value_or(false) && panel.Xray.IsXrayRunning();
}

bool hasBackup(const DiscordSources& panel) {
  return panel.Settings.Get<&AllSetting::DiscordBotBackup>().value_or(false);
}

// The parts of a report, as its notes call them. If the panel ends while the summary is under way, that may
// have arrived.
constexpr const char* summary = "summary";
constexpr const char* backup = "backup";

void sendRest(const Context& life, const DiscordSources& panel) {
  // One minute for all parts together. `life` is still asked separately, because it tells the end
  // of the panel from a mere timeout.
  const Context context = life.WithTimeout(std::chrono::minutes(1));
  for (const std::string& part : panel.Notes.Left()) {
    if (life.Ended()) return;
    // Crossed off before the send, so that a summary cut short by the end of the panel isn't sent
    // twice. The backup is crossed off after its success, so after such an end it is still left
    // and comes alone next time.
    if (part == summary) panel.Notes.CrossOff(part);
    const auto sent = part == summary ? sendSummary(context, panel) : SendBackup(context, panel, {});
    if (sent) panel.Notes.CrossOff(part);
    else logger::Warning("DiscordNotifyJob: failed to send status report: {}", sent.error().Text);
  }
  // A part that failed while the panel lives on isn't kept for another try. If the panel is
  // ending, the notes stay for FinishScheduledReport.
  if (!life.Ended()) panel.Notes.GiveUp();
}

void sendAll(const Context& life, const DiscordSources& panel) {
  panel.Notes.Begin(panel.Now(),
                    hasBackup(panel) ? ReportNotes::Parts{summary, backup} : ReportNotes::Parts{summary});
  sendRest(life, panel);
}

}  // namespace

Result<void> SendReport(const Context& context, const DiscordSources& panel) {
  // A failed summary returns here, and no backup is tried.
  TRY(sendSummary(context, panel));
  return hasBackup(panel) ? SendBackup(context, panel, {}) : Result<void>();
}

void SendScheduledReport(const Context& context, const DiscordSources& panel) {
  if (panel.Notes.IsMadeUpFor()) return;
  // While the bot is off or the core is down, the run is noted with no parts, so nothing of it is
  // left to send later.
  if (isOn(panel)) sendAll(context, panel);
  else panel.Notes.Begin(panel.Now(), {});
}

void FinishScheduledReport(const Context& context, const DiscordSources& panel) {
  if (!panel.Settings.Get<&AllSetting::DiscordBotEnable>().value_or(false)) return;
  if (!store::Leads(panel.Database)) return;
  const auto zone = panel.Settings.GetTimeLocation();
  const auto schedule = panel.Settings.Get<&AllSetting::DiscordRunTime>();
  // If zone or schedule can't be read, nothing counts as missed, and what is left of an earlier
  // report is sent instead.
  const bool hasMissed = zone && schedule && panel.Notes.HasMissed(*schedule, *zone, panel.Now());
  const Context patience =
      context.WithTimeout(std::chrono::minutes(5));  // until the core of a new panel runs
  // Looks once a second. If the five minutes run out or the panel ends, it returns without sending
  // and leaves the notes as they are. Without a missed report there is no wait.
  while (hasMissed && !isOn(panel))
    if (!patience.Sleep(std::chrono::seconds(1))) return;
  // Takes `context` rather than `patience`, so the time spent waiting isn't taken from the
  // sending.
  if (hasMissed) sendAll(context, panel);
  else sendRest(context, panel);
}

// Discord takes small files only.
Result<void> SendBackup(const Context& context, const DiscordSources& panel, const MessagePayload& message) {
  // If the files can't be sent, says so in the channel, but returns the first error whatever
  // becomes of that notice. So sendRest doesn't take the notice for a delivered backup.
  Result<void> sent = sendFiles(context, panel, message);
  if (sent) return sent;
  const Translator text = panel.Discord.Texts();
  std::ignore = panel.Discord.SendMessage(
      context, {.Content = text("discord.commands.backupFailed", {{"Error", sent.error().Text}})});
  return sent;
}

void AddFigures(Embed& card, const host::Status& status, const Translator& text) {
  const auto add = [&](const char* name, const std::string& value) {
    card.Fields.push_back(CleanField(text(name), value, true));
  };
  std::vector<double> loads = status.Loads;
  // Fills up with zeros, so that the three indexes below exist: a single load of 0.5 gives "0.50,
  // 0.00, 0.00".
  loads.resize(3);
  add("discord.fields.panelVersion", GetPanelVersion());
  add("discord.fields.xrayCore", fmt::format("{} ({})", status.Xray.Version, status.Xray.State));
  add("pages.index.uptime", uptimeOf(status, text));
  add("discord.fields.systemLoad", fmt::format("{:.2f}, {:.2f}, {:.2f}", loads[0], loads[1], loads[2]));
  add("pages.index.memory", FormatAmount(status.Mem.Current) + " / " + FormatAmount(status.Mem.Total));
}

std::string FormatConnections(const host::Status& status) {
  return fmt::format("TCP: {} | UDP: {}", status.TcpCount, status.UdpCount);
}

}  // namespace notify
