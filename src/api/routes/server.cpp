// The server: stopping and starting its core, its logs, the panel's update, and what a master asks of its
// node.
#include "api/frame/answer.h"
#include "api/frame/hub.h"
#include "api/frame/route.h"
#include "api/routes/tables.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/program/executable.h"
#include "host/log_views.h"
#include "runtime/servers/amneziawg_activity.h"
#include "store/panel/setting_keys.h"
#include "store/traffic/ips.h"
#include "wiring/control.h"
#include "wiring/core.h"
#include "wiring/host.h"
#include "wiring/nodes.h"
#include "wiring/servers.h"
#include "wiring/storage.h"

namespace api {
namespace {

constexpr const char* stopped = "pages.xray.stopSuccess";
constexpr const char* restarted = "pages.xray.restartSuccess";
constexpr const char* updateStarted = "pages.index.panelUpdateStartedPopover";
constexpr const char* channelChanged = "pages.index.updateChannelChanged";

// The core

Answer stopXrayService(const Services& panel, web::Request& request) {
  TRY(panel.Control.Core.StopXrayService());
  panel.Hub.BroadcastNotification(Translate(panel, request, stopped), "Xray service has been stopped",
                                  "warning");
  return Nothing();
}

Answer restartXrayService(const Services& panel, web::Request& request) {
  TRY(panel.Control.Core.RestartXrayService());
  panel.Hub.BroadcastNotification(Translate(panel, request, restarted),
                                  "Xray service has been restarted successfully", "success");
  return Nothing();
}

Answer getConfigJson(const Services& panel, web::Request&) { return TRY(panel.Core.Builder.GetXrayConfig()); }

// Logs

// The flags are kept as written, so that JSON may have them with or without quotes.
struct LogForm {
  std::string Level;
  RawJson Syslog;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&LogForm::Level>("level"), Key<&LogForm::Syslog>("syslog")};
    return fields;
  }
};

struct AccessLogForm {
  std::string Filter;
  RawJson ShowDirect;
  RawJson ShowBlocked;
  RawJson ShowProxy;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {
        Key<&AccessLogForm::Filter>("filter"),
        Key<&AccessLogForm::ShowDirect>("showDirect"),
        Key<&AccessLogForm::ShowBlocked>("showBlocked"),
        Key<&AccessLogForm::ShowProxy>("showProxy"),
    };
    return fields;
  }
};

std::size_t countOf(const web::Request& request) {
  const std::int64_t count = ParseInteger(request.Parameters.at("count")).value_or(0);
  return count > 0 ? static_cast<std::size_t>(count) : 0;
}

Answer getLogs(const Services&, web::Request& request) {
  const auto form = ReadBody<LogForm>(request).value_or(LogForm());
  return json::value_from(form.Syslog.Text == "true"
                              ? host::GetSyslog(request.Caller, countOf(request), form.Level)
                              : logger::GetLogs(countOf(request), form.Level));
}

Answer getXrayLogs(const Services& panel, web::Request& request) {
  const auto form = ReadBody<AccessLogForm>(request).value_or(AccessLogForm());
  return host::GetXrayLogs(core::GetAccessLogPath(panel.Storage.Environment).value_or(""),
                           {.Count = countOf(request),
                            .Filter = form.Filter,
                            .ShowDirect = form.ShowDirect.Text != "false",
                            .ShowBlocked = form.ShowBlocked.Text != "false",
                            .ShowProxy = form.ShowProxy.Text != "false"});
}

Answer getAmneziaWGLogs(const Services& panel, web::Request& request) {
  constexpr std::size_t usualCount = 100, mostCount = 10'000;
  const std::size_t asked = countOf(request);
  const std::size_t count = asked && asked <= mostCount ? asked : usualCount;
  const std::string filter = ReadBody<AccessLogForm>(request).value_or(AccessLogForm()).Filter;
  const servers::amneziawg::Servers& servers = panel.Servers.AmneziaWG;
  const auto peers = runtime::GetPeerActivity(panel.Storage.Database, servers, count, filter, panel.Now());
  return json::object{{"peers", ParseJson(ToJson(peers).Text).value()},
                      {"events", json::value_from(host::GetAmneziaWGEvents(count, filter))},
                      {"running", servers.HasRunningInUserSpace()}};
}

// The panel's update

struct ChannelForm {
  RawJson Dev;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&ChannelForm::Dev>("dev")};
    return fields;
  }
};

// Returns true for the development channel, false for the stable one, nullopt if the body names none.
Result<std::optional<bool>> readChannel(web::Request& request) {
  const auto form = TRY(ReadBody<ChannelForm>(request));
  if (form.Dev.Text.empty()) return std::nullopt;
  bool development = false;
  if (!ReadText(form.Dev.Text, development)) return Fail("invalid boolean {}", Quoted(form.Dev.Text));
  return development;
}

Answer getPanelUpdateInfo(const Services& panel, web::Request& request) {
  const auto info = panel.Host.PanelUpdate.GetUpdateInfo(request.UntilStop);
  if (info) return *info;
  logger::Debug("panel update check failed: {}", info.error().Text);
  return Envelope(false, "", RawJson());  // no message: the pages check in the background
}

Answer getUpdateStatus(const Services& panel, web::Request&) {
  return panel.Host.PanelUpdate.GetUpdateStatus();
}

Answer updatePanel(const Services& panel, web::Request& request) {
  const auto development = readChannel(request);
  if (!development) return Answer(development.error()).Saying("invalid data");
  const std::string runId = TRY(*development ? panel.Host.PanelUpdate.StartUpdateChannel(**development)
                                             : panel.Host.PanelUpdate.StartUpdate());
  return json::object{{"runId", runId}};
}

Answer setUpdateChannel(const Services& panel, web::Request& request) {
  const auto development = readChannel(request);
  if (!development) return Answer(development.error()).Saying("invalid data");
  if (!*development) return Answer(Fail("dev is required")).Saying("invalid data");
  return panel.Storage.Settings.SetBool(store::DevelopmentChannelKey, **development);
}

// For a master

Answer getWebCertFiles(const Services& panel, web::Request&) {
  const std::string certificate = TRY(panel.Storage.Settings.Get<&AllSetting::WebCertFile>());
  const std::string key = TRY(panel.Storage.Settings.Get<&AllSetting::WebKeyFile>());
  return json::object{{"webCertFile", certificate}, {"webKeyFile", key}};
}

Answer getClientIps(const Services& panel, web::Request&) {
  return TRY(store::GetAllInboundClientIps(panel.Storage.Database));
}

Result<std::vector<InboundClientIps>> readClientIps(web::Request& request) {
  TRY(request.ReadBody());
  TRY(CheckBodyText(request.Body));
  if (Trim(request.Body) == "null") return std::vector<InboundClientIps>();
  return ListFromJson<InboundClientIps>(request.Body);
}

Answer setClientIps(const Services& panel, web::Request& request) {
  auto records = readClientIps(request);
  if (!records) return Answer(records.error()).Saying("invalid data");
  const auto merged = store::MergeInboundClientIps(panel.Storage.Database, *std::move(records), panel.Now());
  return Answer(merged).Saying("Client IPs merged");
}

Answer descendants(const Services& panel, web::Request&) { return TRY(panel.Nodes.Tree.LocalDescendants()); }

constexpr Route serverRoutes[] = {
    {.Method = "POST",
     .Pattern = "/server/stopXrayService",
     .Handler = stopXrayService,
     .Succeeded = stopped,
     .Failed = "pages.xray.stopError",
     .Summary = "Stop the core until it is restarted by hand"},
    {.Method = "POST",
     .Pattern = "/server/restartXrayService",
     .Scopes = NodeSync,
     .Handler = restartXrayService,
     .Succeeded = restarted,
     .Failed = "pages.xray.restartError",
     .Summary = "Restart the core, or start it"},
    {.Method = "GET",
     .Pattern = "/server/getConfigJson",
     .Handler = getConfigJson,
     .Failed = "pages.index.getConfigError",
     .Summary = "The configuration with which the core would be started now",
     .Reply = Shape<core::Config>(),
     .IsSecret = true},
    {.Method = "POST",
     .Pattern = "/server/logs/:count",
     .Handler = getLogs,
     .Summary = "The newest lines of the panel's log, of a level and above",
     .Body = {.Example = R"({"level": "info", "syslog": false})"},
     .Reply = {.Example = R"(["2026/01/31 14:05:09 INFO - Web server restarted successfully."])"},
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/server/xraylogs/:count",
     .Handler = getXrayLogs,
     .Summary = "The last connections in the core's access log; Event 0 is direct, 1 blocked, 2 proxied",
     .Body = {.Example = R"({"filter": "", "showDirect": true, "showBlocked": true, "showProxy": true})"},
     .Reply = ListShape<host::LogEntry>(),
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/server/amneziawglogs/:count",
     .Handler = getAmneziaWGLogs,
     .Summary = "The activity of AmneziaWG peers, and the lines about AmneziaWG in the panel's log",
     .Body = {.Example = R"({"filter": ""})"},
     .Reply = {.Example = R"({"peers": [], "events": [], "running": false})"},
     .ChangesNothing = true},
    {.Method = "GET",
     .Pattern = "/server/getPanelUpdateInfo",
     .Scopes = Monitor,
     .Handler = getPanelUpdateInfo,
     .Summary = "Tell whether there is a newer panel",
     .Reply = Shape<host::UpdateInfo>()},
    {.Method = "GET",
     .Pattern = "/server/getUpdateStatus",
     .Handler = getUpdateStatus,
     .Summary = "Tell how the last update of the panel went",
     .Reply = Shape<host::UpdateStatus>()},
    {.Method = "POST",
     .Pattern = "/server/updatePanel",
     .Scopes = NodeAdmin,
     .Handler = updatePanel,
     .Succeeded = updateStarted,
     .Failed = updateStarted,
     .Summary = "Start an update of the panel, on the channel of the settings unless one is named",
     .Body = {.Example = R"({"dev": false})"},
     .Reply = {.Example = R"({"runId": "1767225600000"})"}},
    {.Method = "POST",
     .Pattern = "/server/setUpdateChannel",
     .Handler = setUpdateChannel,
     .Succeeded = channelChanged,
     .Failed = channelChanged,
     .Summary = "Choose between releases and development builds",
     .Body = {.Example = R"({"dev": false})"}},
    {.Method = "GET",
     .Pattern = "/server/getWebCertFiles",
     .Scopes = NodeSync,
     .Handler = getWebCertFiles,
     .Failed = WentWrong,
     .Summary = "Tell where the panel's own certificate and key are",
     .Reply = {.Example = R"({"webCertFile": "panel.crt", "webKeyFile": "panel.key"})"}},
    {.Method = "GET",
     .Pattern = "/server/clientIps",
     .Scopes = NodeSync,
     .Handler = getClientIps,
     .Summary = "List the addresses from which clients were seen",
     .Reply = ListShape<InboundClientIps>()},
    {.Method = "POST",
     .Pattern = "/server/clientIps",
     .Scopes = NodeSync,
     .Handler = setClientIps,
     .Summary = "Add the addresses from which another panel saw clients",
     .Body = ListShape<InboundClientIps>()},
    {.Method = "GET",
     .Pattern = "/server/descendants",
     .Scopes = NodeSync,
     .Handler = descendants,
     .Summary = "List the nodes of this panel, without the nodes below them",
     .Reply = ListShape<NodeSummary>()},
};

}  // namespace

std::span<const Route> ServerRoutes() { return serverRoutes; }

}  // namespace api
