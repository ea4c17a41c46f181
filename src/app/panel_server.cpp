#include "app/panel_server.h"

#include "app/jobs.h"
#include "base/logger.h"
#include "net/url.h"
#include "web/base_path.h"

namespace app {
namespace {

// The authorities of masters that may call this panel as their node; "" for none.
std::string clientAuthorities(const store::Settings& settings) {
  const auto bundle = settings.GetString("nodeMtlsClientCAPem");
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

Result<std::shared_ptr<web::ServerTls>> loadTls(const AllSetting& settings, const store::Settings& stored,
                                                const Clock& clock) {
  if (settings.WebCertFile.empty() && settings.WebKeyFile.empty()) return nullptr;
  return web::ServerTls::LoadOrStandIn({settings.WebCertFile, settings.WebKeyFile, clientAuthorities(stored)},
                                       clock);
}

}  // namespace

PanelServer::Front::Front(Panel& panel, web::Sessions sessions, api::SiteOptions options)
    : Events(panel.Now),
      Hub(panel.Now),
      Sessions(std::move(sessions)),
      Services{
          .Environment = panel.Stored->Environment,
          .Database = panel.Stored->Database,
          .Writer = panel.Stored->Writer,
          .Settings = panel.Stored->Settings,
          .SettingsPage = panel.SettingsPage,
          .Users = panel.Users,
          .ApiTokens = panel.ApiTokens,
          .CoreConfig = panel.CoreConfig,
          .Xray = panel.Xray,
          .Template = panel.Template,
          .Geodata = panel.Geodata,
          .Monitor = panel.Monitor,
          .PanelUpdate = panel.PanelUpdate,
          .Runtime = panel.Runtime,
          .Inbounds = panel.Inbounds,
          .Clients = panel.Directory,
          .BulkClients = panel.BulkClients,
          .ClientResets = panel.ClientResets,
          .ClientTransfer = panel.ClientTransfer,
          .Devices = panel.Devices,
          .Languages = panel.Languages,
          .Sessions = Sessions,
          .Hub = Hub,
          .Now = panel.Now,
          .RestartPanel =
              [&panel](std::chrono::milliseconds delay) { panel.PanelRestart.RestartPanel(delay); },
      },
      Site(Services, {panel.LoginLimiter, Events, panel.Sponsors, panel.Now},
           {panel.FrontEnd, panel.ProcessStart}, std::move(options)) {}

PanelServer::PanelServer(Panel& panel, std::shared_ptr<Front> front, TimeZone zone)
    : panel_(panel), front_(std::move(front)), scheduler_(zone, panel.Now) {}

Result<std::unique_ptr<PanelServer>> PanelServer::Start(Panel& panel,
                                                        std::shared_ptr<const web::Listener> listener) {
  store::Settings& stored = panel.Stored->Settings;
  const AllSetting settings = TRY(stored.GetAllSetting());
  const TimeZone zone = TRY(stored.GetTimeLocation());
  const auto tls = TRY(loadTls(settings, stored, panel.Now));
  web::Sessions sessions(TRY(stored.GetSecret()), std::chrono::minutes(settings.SessionMaxAge), panel.Now);
  const auto front = std::make_shared<Front>(
      panel, std::move(sessions),
      api::SiteOptions{.BasePath = web::EscapeBasePath(TRY(stored.GetBasePath())),
                       .Domain = settings.WebDomain,
                       .OnlyTls = panel.Stored->Environment.Get("TOLVI_HSTS") == "true"});

  std::unique_ptr<PanelServer> server(new PanelServer(panel, front, zone));
  web::ServerOptions options = front->Site.ServerOptions();
  options.Tls = tls;
  const auto answer = [front](web::Request& request) { return front->Site.Answer(request); };
  server->server_ = TRY(web::Server::Start(listener, std::move(options), answer, panel.Workers));
  logger::Info("Web server running {} on {}:{}", tls ? "HTTPS" : "HTTP",
               net::HostWithoutPort(settings.WebListen), listener->Port());
  return server;
}

void PanelServer::StartJobs() {
  ScheduleJobs(PeriodicJobs(panel_, front_->Hub), panel_.Stored->Settings, scheduler_, tasks_);
}

void PanelServer::StopJobs() {
  tasks_.Stop();
  scheduler_.Stop();
}

}  // namespace app
