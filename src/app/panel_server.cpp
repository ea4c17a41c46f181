/*
 * Builds one server from the stored settings. Start reads them, loads TLS, derives the session
 * key, makes the Front and its jobs, and only then lets requests in through the listener it was
 * given. The PanelServer and the request handler share the Front. A step that fails ends Start
 * with its error, but what it has already changed in the panel, such as Tls, stays.
 */
#include "app/panel_server.h"

#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "net/url.h"
#include "store/nodes/data_id.h"
#include "store/panel/setting_keys.h"
#include "web/base_path.h"

namespace app {
namespace {

using namespace std::chrono_literals;

// The authorities of masters that may call this panel as their node; "" for none.
std::string clientAuthorities(const store::Settings& settings) {
  // Nothing here fails the start: a bundle that can't be read or parsed is logged and then counts
  // as none, so a bad setting costs the masters their access but not the panel its site.
  const auto bundle = settings.GetString(store::TrustedMastersKey);
  if (!bundle) {
    logger::Error("Node mTLS trust bundle could not be read, so client certificates are not accepted: {}",
                  bundle.error().Text);
    return {};
  }
  if (bundle->empty()) return {};
  if (const auto valid = net::CheckCertificateBundle(*bundle); !valid) {
    logger::Error(
        "Node mTLS is configured but its trust bundle will not parse, so client certificates "
        "are not accepted: nodeMtlsClientCAPem is not a valid certificate bundle: {}",
        valid.error().Text);
    return {};
  }
  logger::Info("Node mTLS enabled: verifying client certificates for the node API");
  return *bundle;
}

Result<std::shared_ptr<web::ServerTls>> loadTls(const AllSetting& settings, const wiring::Storage& storage,
                                                const std::shared_ptr<web::ServerTls>& earlier) {
  // Plain HTTP needs both paths empty. If just one is set, loading is still tried, so half a
  // configuration doesn't silently turn TLS off.
  if (settings.WebCertFile.empty() && settings.WebKeyFile.empty()) return nullptr;
  return web::ServerTls::LoadOrStandIn(
      {settings.WebCertFile, settings.WebKeyFile, clientAuthorities(storage.Settings)}, storage.Now, earlier);
}

// Signs the cookies of logins. It changes with the data, since a restored backup may hold an earlier epoch of
// the users, with which logins that have been ended would count again.
std::string sessionKey(const std::string& loginKey, wiring::Storage& storage) {
  const auto data = store::DataId(storage.Database, storage.Writer);
  logger::WarnIfFailed(data, "everybody may have to log in again later");
  // LoginKey outlives a restart, so the same data gives the same key again and cookies signed
  // before the restart still match.
  return HmacSha256(loginKey, data.value_or(""));
}

}  // namespace

// Members are initialised in the order of their declaration, which matters here: Notify, Hub and
// Sessions must exist before Services takes them, and Services before Site.
Front::Front(Panel& panel, web::Sessions sessions, api::SiteOptions options)
    : Events(panel.Wings.Storage.Now),
      Hub(panel.Wings.Storage.Now),
      Sessions(std::move(sessions)),
      Notify(std::make_shared<wiring::Notify>(panel.Wings, panel.Outbox, panel.TelegramMemory,
                                              panel.DiscordReport)),
      Services(panel.Wings, *Notify, Sessions, Hub, panel.Repeats),
      Site(Services, {panel.LoginLimiter, Events}, {panel.FrontEnd, panel.ProcessStart}, std::move(options)) {
  wiring::Notify::Subscribe(Notify, Events);
}

// The parameter is empty once moved from, so jobs_ reads the member front_, which is declared
// before it.
PanelServer::PanelServer(Panel& panel, std::shared_ptr<Front> front, TimeZone zone)
    : panel_(panel),
      front_(std::move(front)),
      jobs_(PeriodicJobs(panel, front_->Hub, *front_->Notify)),
      scheduler_(zone, [&storage = panel.Wings.Storage] { return storage.GetPresent().Earliest; }) {}

Result<std::unique_ptr<PanelServer>> PanelServer::Start(Panel& panel,
                                                        std::shared_ptr<const web::Listener> listener) {
  store::Settings& stored = panel.Wings.Storage.Settings;
  const AllSetting settings = TRY(stored.GetAllSetting());
  const TimeZone zone = TRY(stored.GetTimeLocation());
  const auto tls = TRY(loadTls(settings, panel.Wings.Storage, panel.Tls.Get()));
  // Stored before the steps that may still fail, so the next Start gets this one as `earlier` even
  // if no server comes of it.
  panel.Tls.Set(tls);
  web::Sessions sessions(sessionKey(panel.LoginKey, panel.Wings.Storage),
                         std::chrono::minutes(settings.SessionMaxAge), panel.Wings.Storage.Now);
  panel.Wings.Control.DomainTrial.Start();
  const auto front = std::make_shared<Front>(
      panel, std::move(sessions),
      api::SiteOptions{.BasePath = web::EscapeBasePath(TRY(stored.GetBasePath())),
                       .Domain = settings.WebDomain,
                       .OnlyTls = panel.Wings.Storage.Environment.Get("TOLVI_HSTS") == "true"});

  panel.Wings.Nodes.TrafficSyncJob.ExpectReports();
  std::unique_ptr<PanelServer> server(new PanelServer(panel, front, zone));
  panel.Wings.Runtime.Leadership.Look();  // after its jobs have been made, as they notice what this changes
  web::ServerOptions options = front->Site.ServerOptions();
  options.Tls = tls;
  // Captures the shared pointer by value; a reference would dangle once Start returns.
  const auto answer = [front](web::Request& request) { return front->Site.Answer(request); };
  // A caller gets a PanelServer only after this has succeeded, so StopRequests can use server_
  // without a check.
  server->server_ = TRY(web::Server::Start(listener, std::move(options), answer, panel.Workers));
  logger::Info("Web server running {} on {}:{}", tls ? "HTTPS" : "HTTP",
               panel.LacksAddress() ? "127.0.0.1" : net::HostWithoutPort(settings.WebListen),
               listener->Port());
  return server;
}

void PanelServer::StartJobs() {
  tasks_.Start("rest of a Discord report", [this](const Context& context) {
    // Asks once a second. Sleep returns false when the task is to stop, and the report is then
    // left unfinished.
    while (!panel_.Wings.Runtime.Leadership.IsReady())
      if (!context.Sleep(1s)) return;
    notify::FinishScheduledReport(context, front_->Notify->DiscordSources);
  });
  ScheduleJobs(jobs_, panel_.Wings.Storage.Settings, scheduler_, tasks_);
}

void PanelServer::StopJobs() {
  tasks_.Stop();
  scheduler_.Stop();
}

}  // namespace app
