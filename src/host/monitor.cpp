/*
 * Puts together the panel's Status and the history of its metrics. RefreshStatus takes a sample
 * under the lock of machine_, adds the panel's and the core's part, appends the figures to
 * SystemHistory and keeps the result in last_. CurrentStatus answers from last_, renewing only the
 * core's part and the GUID, and samples only if there is nothing yet. The constructor restores the
 * history from the file that PersistSystemMetrics writes.
 */
#include "host/monitor.h"

#include <filesystem>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/process/version.h"
#include "base/text/text.h"
#include "core/program/executable.h"
#include "db/sqlite_files.h"
#include "store/inbounds/rows.h"
#include "store/panel/lead.h"
#include "store/panel/users.h"

namespace host {
namespace {

// The names that appendStatusSample uses. One added there must be added here too, or
// IsSystemMetric denies it.
constexpr std::string_view systemMetrics[] = {
    "cpu",       "mem",       "swap",     "netUp",    "netDown", "pktUp", "pktDown", "diskRead",
    "diskWrite", "diskUsage", "tcpCount", "udpCount", "online",  "load1", "load5",   "load15"};
constexpr std::string_view xrayMetrics[] = {"xrAlloc", "xrSys", "xrHeapObjects", "xrNumGC", "xrPauseNs"};

// Has no default, and a value without a case is undefined behaviour, so a new Part needs its case
// here.
const char* nameOf(Part part) {
  switch (part) {
    case Part::Nodes: return "nodes";
    case Part::LeftOut: return "leftOut";
    case Part::Subscriptions: return "subscriptions";
    case Part::Certificate: return "certificate";
    case Part::EndedCertificate: return "endedCertificate";
    case Part::EndingCertificate: return "endingCertificate";
    case Part::Telegram: return "telegram";
    case Part::Discord: return "discord";
    case Part::Mail: return "mail";
    case Part::Reality: return "reality";
    case Part::TrafficReport: return "trafficReport";
    case Part::Ldap: return "ldap";
    case Part::Expiry: return "expiry";
    case Part::Copy: return "copy";
    case Part::Claim: return "claim";
    case Part::Database: return "database";
  }
  std::unreachable();
}

// Returns what is held back or left out as one sentence, for those who read only the message.
std::string troubleOf(const core::Health& health) {
  // What is held back goes first, then the first inbound left out, then the first outbound. The
  // complete lists travel in XrayStatus beside this sentence.
  if (!health.HeldBack.empty()) return health.HeldBack;
  const bool isInbound = !health.LeftOut.empty();
  if (!isInbound && health.LeftOutOutbounds.empty()) return "";
  const core::RefusedPart& first = (isInbound ? health.LeftOut : health.LeftOutOutbounds).front();
  return fmt::format("left out: {} {}: {}", isInbound ? "inbound" : "outbound", Quoted(first.Tag),
                     first.Reason);
}

XrayStatus statusOf(const core::XrayService& xray, const Environment& environment) {
  const std::string version = xray.GetXrayVersion();
  const core::Health health = xray.GetHealth();
  // A core that serves is "running" even if parts are left out. Otherwise a missing executable is
  // named before the recorded failure, and "stop" remains if neither explains the state.
  if (health.Serves) return {"running", troubleOf(health), version, health.LeftOut, health.LeftOutOutbounds};
  std::error_code error;
  // Made absolute so that the message names a full path even if the configured one is relative.
  const auto program = std::filesystem::absolute(core::GetBinaryPath(environment), error).lexically_normal();
  if (!Exists(program))
    return {"error", "the core's executable is missing; it belongs at " + program.string(), version};
  if (!health.Failure.empty()) return {"error", health.Failure, version};
  return {"stop", xray.GetXrayResult(), version};
}

// The running core's metrics may have another port than the template's, where another core may answer.
Result<std::string> configOf(const core::XrayService& xray, const store::Settings& settings) {
  if (!xray.IsXrayRunning()) return settings.GetXrayConfigTemplate();
  const std::string metrics = xray.CurrentProcess()->GetConfig()->Metrics.Text;
  // Only the metrics section is passed on, as {"metrics":null} if the running core has none.
  // Doubled braces are fmt's way to write single ones.
  return fmt::format(R"({{"metrics":{}}})", metrics.empty() ? "null" : metrics);
}

// The hooks hold on to the settings, the core's service and `history`, so these must outlive the
// service that gets the hooks.
core::XrayMetricsService::Hooks metricsHooks(const Monitor::Sources& sources, const Monitor::Hooks& hooks,
                                             MetricHistory& history) {
  store::Settings& settings = sources.Settings;
  return {
      .GetConfig = [&xray = sources.Xray, &settings] { return configOf(xray, settings); },
      .GetOutboundDownThreshold = [&settings] { return settings.Get<&AllSetting::OutboundDownThreshold>(); },
      .Append = std::bind_front(&MetricHistory::Append, &history),
      .Drop = std::bind_front(&MetricHistory::Drop, &history),
      .Publish = hooks.Publish,
  };
}

}  // namespace

bool IsSystemMetric(std::string_view name) { return std::ranges::count(systemMetrics, name) > 0; }
bool IsXrayMetric(std::string_view name) { return std::ranges::count(xrayMetrics, name) > 0; }

// Members are initialised in the order of their declaration, whatever the order here. So the three
// that read the parameters must be declared before sources_, hooks_ and clock_, which move them
// away, and machine_ after sources_.
Monitor::Monitor(Sources sources, Hooks hooks, Clock clock)
    : CoreMetrics(sources.Http, metricsHooks(sources, hooks, CoreHistory)),
      PublicAddress(sources.Http, sources.Echoes, clock),
      Fail2ban(sources.Environment, clock),
      sources_(std::move(sources)),
      hooks_(std::move(hooks)),
      clock_(std::move(clock)),
      machine_(MachineSampler(sources_.Machine, sources_.Container)) {
  restoreSystemMetrics();
}

Status Monitor::RefreshStatus() {
  // Held for the whole refresh, because the sampler isn't thread-safe and each sample builds on
  // the one before.
  const auto machine = machine_.Lock();
  return refresh(*machine);
}

Status Monitor::CurrentStatus() {
  std::optional<Status> status = last_.Get();
  if (!status) {
    const auto machine = machine_.Lock();
    // Another thread may have sampled while this one waited for the lock. A second sample right
    // after it would measure its rates over a tiny interval.
    status = last_.Get();
    if (!status) return refresh(*machine);
  }
  addCore(*status);  // the sample may predate a stop or start of the core
  // Masters go by the GUID, and a panel that goes on alone gets another one.
  if (auto guid = sources_.Settings.GetPanelGuid()) status->PanelGuid = *std::move(guid);
  return *std::move(status);
}

Status Monitor::refresh(MachineSampler& machine) {
  Status status = machine.Sample(std::chrono::steady_clock::now());
  addPanel(status);
  addCore(status);
  appendStatusSample(status);
  // Set only once the status is complete, as CurrentStatus reads it without the lock of machine_.
  last_.Set(status);
  return status;
}

void Monitor::addCore(Status& status) const {
  // Replaces the whole core part, so the inbounds added next don't pile up when CurrentStatus
  // calls this on a stored sample.
  status.Xray = statusOf(sources_.Xray, sources_.Environment);
  std::ranges::move(hooks_.GetUnserved(), std::back_inserter(status.Xray.LeftOut));
  // Fetched once, so that state, uptime and connections belong to the same process even if the
  // core restarts meanwhile.
  const auto process = sources_.Xray.CurrentProcess();
  const bool isRunning = process && process->IsRunning();
  status.AppStats.Uptime = isRunning ? process->GetUptime().count() : 0;
  const auto connections = isRunning ? process->GetConnections() : nullptr;
  if (connections) status.Xray.Obstacle = connections->Obstacle();
}

void Monitor::addPanel(Status& status) {
  status.PublicIP = PublicAddress.Known();
  Troubles troubles = hooks_.GetTroubles();
  const auto configured = store::ServesProtocol(sources_.Database, "amneziawg");
  logger::WarnIfFailed(configured, "count amneziawg inbounds failed");
  // Damage takes precedence over a failed count, which may be just its consequence. Both overwrite
  // what GetTroubles reported for the database.
  if (const std::string damage = sources_.Database.Damage(); !damage.empty())
    troubles[Part::Database] = db::ToldWhatToDo(sources_.Database, {damage, {&db::Damaged}}).Text;
  else if (!configured) troubles[Part::Database] = configured.error().Text;
  for (const auto& [part, reason] : troubles)
    if (!reason.empty()) status.Troubles.push_back({nameOf(part), reason});
  status.AmneziaWG = {.Configured = configured.value_or(false), .Running = hooks_.AmneziaWGRuns()};
  const auto lack = hooks_.GetDiskLack();
  status.DiskFull = lack != db::DiskReserve::Lack::Nothing;
  status.DiskLacksFiles = lack == db::DiskReserve::Lack::Files;
  status.ClockJumped = hooks_.HasClockJumped();
  status.HasOtherUsers = store::HasOtherUsers(sources_.Database).value_or(false);
  status.Lead = store::NameOf(store::GetLead(sources_.Database));
  const std::set<std::string> beyondIPs = hooks_.GetBeyondIPs();
  status.BeyondIPs.assign(beyondIPs.begin(), beyondIPs.end());
  status.PanelVersion = GetPanelVersion();
  status.PanelGuid = sources_.Settings.GetPanelGuid().value_or("");
}

void Monitor::appendStatusSample(const Status& status) {
  // The time is taken once, so that all points of a sample share it. Metrics that the container
  // can't tell are left out rather than recorded as 0.
  const auto append = [&, now = clock_()](const char* name, auto value) {
    if (status.MetricAvailable(name))
      SystemHistory.Append(SystemMetricKey(name), now, static_cast<double>(value));
  };
  append("cpu", status.Cpu);
  // A total of 0 means that the reading failed, so no point is added. With swap, 0 is also usual
  // on a machine that has none, so it is recorded.
  if (status.Mem.Total) append("mem", PercentOf(status.Mem));
  append("swap", PercentOf(status.Swap));
  append("netUp", status.NetIO.Up);
  append("netDown", status.NetIO.Down);
  append("pktUp", status.NetIO.PktUp);
  append("pktDown", status.NetIO.PktDown);
  append("diskRead", status.DiskIO.Read);
  append("diskWrite", status.DiskIO.Write);
  if (status.Disk.Total) append("diskUsage", PercentOf(status.Disk));
  append("tcpCount", status.TcpCount);
  append("udpCount", status.UdpCount);
  append("online", sources_.Xray.IsXrayRunning() ? sources_.Xray.Online().GetOnlineClients().size() : 0);
  // GetLoads returns three values or fails, so a list that isn't empty has all three.
  if (status.Loads.empty()) return;
  append("load1", status.Loads[0]);
  append("load5", status.Loads[1]);
  append("load15", status.Loads[2]);
}

std::string Monitor::SystemMetricKey(const std::string& name) const {
  // Only these two get a key of their own, such as "lxc-v1/cpu", which keeps the container's
  // figures apart from a history recorded under the plain name.
  const bool isScoped = (name == "cpu" || name == "swap") && sources_.Container.UseScopedHistory();
  return isScoped ? "lxc-v1/" + name : name;
}

std::string Monitor::systemMetricsStorePath() const {
  return sources_.Environment.GetDBFolderPath() + "/system_metrics.gob";
}

void Monitor::PersistSystemMetrics() const {
  auto written = MakeFolder(sources_.Environment.GetDBFolderPath());  // may be missing on PostgreSQL
  // Tried only if the folder exists or could be made; the warning below covers either failure.
  if (written) written = WriteFile(systemMetricsStorePath(), SystemHistory.Snapshot());
  logger::WarnIfFailed(written, "persist system metrics failed");
}

void Monitor::restoreSystemMetrics() {
  const auto snapshot = ReadFile(systemMetricsStorePath());
  // Usual at the first start, so no warning. Other failures are logged, and the panel starts all
  // the same.
  if (!snapshot && snapshot.error().Is(FileMissing)) return;
  if (logger::WarnIfFailed(snapshot, "restore system metrics failed")) return;
  logger::WarnIfFailed(SystemHistory.Restore(*snapshot), "decode system metrics failed");
}

}  // namespace host
