#include "app/panel.h"

#include "api/mount.h"
#include "app/panel_server.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "core/program/executable.h"
#include "host/ending_certificates.h"
#include "host/first_login.h"
#include "host/log_files.h"
#include "host/login_key.h"
#include "net/listen_trial.h"
#include "net/own_hosts.h"
#include "store/panel/setting_keys.h"
#include "web/base_path.h"

namespace app {
namespace {

constexpr std::size_t workers = 64;  // many requests do nothing but wait for another machine
constexpr std::chrono::seconds broadcastPatience(20);

void stopCore(core::XrayService& xray) {
  const auto stopped = xray.StopXray();
  if (!stopped && !stopped.error().Is(core::XrayNotRunning))
    logger::Error("stop xray failed: {}", stopped.error().Text);
}

void bookLastTraffic(changes::Charge& charge) {
  if (const auto kept = charge.BookLastTraffic(); !kept)
    logger::Error("the last traffic is lost: {}", kept.error().Text);
}

// All panels begin with the same port for their core's metrics page, so a second one on this machine needs
// another.
Result<void> placeMetrics(store::Settings& settings) {
  if (TRY(settings.GetStored(store::XrayTemplateKey))) return {};
  constexpr int usual = 11111, last = usual + 1000;
  const auto isFree = [](int port) { return net::TryListen("127.0.0.1", port).has_value(); };
  int port = usual;
  while (port < last && !isFree(port)) ++port;
  std::string text = TRY(settings.GetXrayConfigTemplate());  // the default
  const std::size_t at = text.find(std::to_string(usual));
  if (port == usual || at == text.npos) return {};
  return settings.SetString(store::XrayTemplateKey, text.replace(at, 5, std::to_string(port)));
}

subscription::Site::Sources subscriptionSources(wiring::Wings& wings, const web::Files& frontEnd) {
  const auto isAnyOnline = [&wings](const std::vector<std::string>& emails) {
    const std::vector<std::string> online = wings.Core.Xray.Online().GetOnlineClients();
    return std::ranges::find_first_of(online, emails) != online.end();
  };
  return {.Database = wings.Subscriptions.Database,
          .Settings = wings.Storage.Settings,
          .Collector = wings.Subscriptions.Collector,
          .Routing = wings.Subscriptions.Routing,
          .JsonRouting = wings.Subscriptions.JsonRouting,
          .Devices = wings.Changes.Devices,
          .Fetches = wings.Subscriptions.Fetches,
          .FrontEnd = frontEnd,
          .IsAnyOnline = isAnyOnline,
          .Certificates = wings.Changes.Certificates,
          .FreeMemory = [&wings] {
            const host::Usage memory = wings.Host.Monitor.CurrentStatus().Mem;
            return memory.Total - memory.Current;
          }};
}

}  // namespace

// An open panel has its wings, and serves nobody. Start adds the listener, the subscription server, the
// panel's server and, the first time, the core. Restart ends both servers and calls Start again: if that
// fails, `server_` is null until a later Start succeeds, and the wings and the core go on. After Stop nothing
// starts.
//
// The wings call their hooks on any thread, also while there is no server. So these use only `front_`, which
// is null then, and what is thread-safe by itself. All other members are changed by the thread that calls
// Start, Restart and Stop.
Result<std::unique_ptr<Panel>> Panel::Open(const ::Environment& environment, Hooks hooks) {
  return Open(TRY(wiring::Storage::Open(environment)), std::move(hooks));
}

Result<std::unique_ptr<Panel>> Panel::Open(std::unique_ptr<wiring::Storage> storage, Hooks hooks) {
  auto newUser =
      TRY(Wrap(storage->Writer.Run(store::EnsureFirstUser), "Error creating the first panel user"));
  return std::unique_ptr<Panel>(new Panel(std::move(storage), std::move(newUser), std::move(hooks)));
}

Panel::Panel(std::unique_ptr<wiring::Storage> storage, std::optional<store::FirstUser> newUser, Hooks hooks)
    : storage_(std::move(storage)),
      claimTrouble_(std::move(hooks.ClaimTrouble)),
      NewUser(std::move(newUser)),
      ProcessStart(storage_->Now()),
      Wings(
          *storage_,
          {.Publish = [this](Event event) { Publish(std::move(event)); },
           .NotifyPages = [this](changes::Stale stale) { notifyPages(stale); },
           .NotifyCoreState = [this](auto state, auto error) { notifyCoreState(state, error); },
           .ReloadTelegram = [this] { reloadTelegram(); },
           .ReloadDiscord = [this] { reload(&wiring::Notify::ReloadDiscord); },
           .HoldsPort = [this](std::int64_t port) { return port == port_ || subscriptions_.HoldsPort(port); },
           .GetTroubles = [this] { return troubles(); },
           .Restart = std::move(hooks.Restart),
           .Replace = std::move(hooks.Replace)}),
      FrontEnd(web::FrontEndFiles()),
      LoginKey(host::LoadLoginKey(storage_->Environment)),
      LoginLimiter(storage_->Now),
      Outbox(SteadyClock),
      Workers(workers),
      subscriptions_(subscriptionSources(Wings, FrontEnd), storage_->Now) {}

Panel::~Panel() { Stop(); }

Result<void> Panel::Start() {
  host::UpdateFirstLogin(storage_->Environment, Address());
  // The panel listens first, so that it wins if both servers want the same port. If that fails, it tries once
  // more: the subscription server may have held the port until it started with its new settings.
  const bool isListening = listen().has_value();
  subscriptions_.Start();
  if (!isListening) TRY(listen());
  // Only now: if the port is taken, a panel with another database may be using the same folder of the core.
  if (!begun_) {
    hasLoadedAlerts_ = true;
    logger::WarnIfFailed(Outbox.Load(alertsFile()), "read the alerts that have not arrived");
    TelegramMemory.Reports.Notes.Open(storage_->Environment.GetDBFolderPath() + "/telegram-report");
    DiscordReport.Open(storage_->Environment.GetDBFolderPath() + "/discord-report");
    Wings.Upkeep.RemoveLeftovers();
    core::RemoveTrialFolders(storage_->Environment);
  }
  server_ = TRY(PanelServer::Start(*this, listener_));
  front_.Set(server_->SharedFront());
  const bool first = !std::exchange(begun_, true);
  host::EnsureIpLimitLogs(storage_->Environment);
  if (first) startCore();  // a restart of the server leaves it as it is, running or stopped
  server_->StartJobs();
  if (first && storage_->Environment.Get("TOLVI_TUNNEL_MONITOR") == "true")
    tunnelWatch_.Start("tunnel monitor",
                       [this](const Context& context) { Wings.Host.TunnelMonitor.Run(context); });
  return {};
}

bool Panel::HasCore() const { return core::IsInstalled(storage_->Environment); }

void Panel::startCore() {
  logger::WarnIfFailed(placeMetrics(storage_->Settings), "choose a port for the core's metrics");
  // The overview page shows the operator where the core belongs.
  logger::WarnIfFailed(MakeFolder(storage_->Environment.GetBinFolderPath()),
                       "Failed to create the core's folder");
  if (!HasCore())
    return logger::Warning("start xray failed: no core at {}", core::GetBinaryPath(storage_->Environment));
  logger::WarnIfFailed(Wings.Core.Xray.RestartXray(core::Force::Yes), "start xray failed");
}

void Panel::Publish(Event event) {
  const auto front = front_.Lock();
  if (*front) (*front)->Events.Publish(std::move(event));
}

// On a worker, so that the change doesn't wait while the list of inbounds is read.
void Panel::notifyPages(changes::Stale stale) {
  const auto front = front_.Lock();
  if (!*front || !(*front)->Hub.HasClients()) return;
  Workers.Post([front = *front, stale] { api::NotifyPages(front->Services, stale); });
}

void Panel::notifyCoreState(std::string_view state, std::string_view error) {
  const auto front = front_.Lock();
  if (*front) (*front)->Hub.BroadcastXrayState(state, error);
}

void Panel::reload(void (wiring::Notify::*bot)()) {
  const auto front = front_.Lock();
  if (*front) Workers.Post([front = *front, bot] { (front->Notify.get()->*bot)(); });
}

void Panel::reloadTelegram() {
  if (const auto front = front_.Lock(); *front) (*front)->Notify->Telegram.AnnounceReload();
  reload(&wiring::Notify::ReloadTelegram);
}

void Panel::LookAtCertificates() {
  const auto tls = Tls.Get();
  auto panels = tls ? Wings.Changes.Certificates.Find(tls->Shown()) : std::nullopt;
  endingCertificates_.Set(host::FindEndingCertificates(
      storage_->Database, {{"panel", std::move(panels)}, {"subscriptions", subscriptions_.Certificate()}},
      storage_->Now()));
}

host::Troubles Panel::troubles() {
  using host::Part;
  host::Troubles troubles = endingCertificates_.Get();
  if (const auto front = front_.Lock(); *front) troubles.merge((*front)->Notify->Troubles());
  troubles.merge(Wings.Host.Hindrances.Troubles());
  const auto tls = Tls.Get();
  // They often have the same certificate.
  std::set<std::string> certificates = {tls ? tls->Trouble() : "", subscriptions_.CertificateTrouble(),
                                        Wings.Changes.Inbounds.CertificateTrouble()};
  certificates.erase("");
  troubles[Part::Certificate] = Join({certificates.begin(), certificates.end()}, "\n");
  troubles[Part::Subscriptions] = subscriptions_.Trouble();
  troubles[Part::Reality] = Wings.Outbounds.PosedSites.Trouble();
  troubles[Part::TrafficReport] = Wings.Traffic.Report.Trouble();
  troubles[Part::Ldap] = Wings.Traffic.LdapSync.Trouble();
  troubles[Part::Expiry] = Wings.Traffic.LdapSync.Ending();
  troubles[Part::Copy] = Wings.Nodes.Copies.Trouble();
  troubles[Part::Claim] = claimTrouble_();
  return troubles;
}

Result<void> Panel::Restart() {
  stop(Reason::Restart);
  TRY(Start());
  logger::Info("Web server restarted successfully.");
  if (subscriptions_.IsServing()) logger::Info("Sub server restarted successfully.");
  return {};
}

void Panel::Stop() {
  if (!std::exchange(ended_, true)) stop(Reason::End);
}

void Panel::stop(Reason reason) {
  const auto ofServer = [this](void (PanelServer::*part)()) {
    return [this, part] {
      if (server_) (server_.get()->*part)();
    };
  };
  // The steps run from top to bottom. A restart leaves the core and the protocol servers running.
  const struct {
    const char* Name;
    Reason Least;
    std::function<void()> Stop;
  } steps[] = {
      {"Telegram bot, which could still change things", Reason::End, ofServer(&PanelServer::StopTelegram)},
      {"what the Telegram bot began", Reason::End, [this] { TelegramMemory.Background.Stop(); }},
      {"commands from Discord, such as a restart of the core", Reason::End,
       ofServer(&PanelServer::StopDiscordCommands)},
      {"tunnel monitor", Reason::End, [this] { tunnelWatch_.Stop(); }},
      {"requests", Reason::Restart, ofServer(&PanelServer::StopRequests)},
      {"download of a core", Reason::End, [this] { Wings.Upkeep.CoreReleases.Stop(); }},
      {"jobs", Reason::Restart, ofServer(&PanelServer::StopJobs)},
      {"protocol servers, with their traffic", Reason::End,
       [this] {
         for (changes::ServerTraffic& servers : Wings.Traffic.OwnServers)
           RunGuarded(servers.Protocol(), [&] { servers.End(); });
         bookLastTraffic(Wings.Traffic.Charge);
       }},
      {"tunnels of AmneziaWG outbounds", Reason::End, [this] { Wings.Servers.AmneziaWGOutbounds.StopAll(); }},
      {"core", Reason::End, [this] { stopCore(Wings.Core.Xray); }},
      {"the core's traffic that is not booked yet", Reason::End,
       [this] { bookLastTraffic(Wings.Traffic.Charge); }},
      {"messages and the Discord bot", Reason::Restart, ofServer(&PanelServer::StopMessages)},
      {"events", Reason::Restart, ofServer(&PanelServer::StopEvents)},
      {"alerts that have not arrived", Reason::End, [this] { KeepAlerts(); }},
      {"history of the machine's figures", Reason::Restart,
       [this] { Wings.Host.Monitor.PersistSystemMetrics(); }},
      {"Telegram bot", Reason::Restart, ofServer(&PanelServer::StopTelegram)},
      {"broadcast, with what it has delivered", Reason::End,
       [this] { TelegramMemory.Broadcast.End(broadcastPatience); }},
      {"live data", Reason::Restart, ofServer(&PanelServer::StopLiveData)},
      {"external subscriptions", Reason::End, [this] { Wings.Subscriptions.External.Stop(); }},
      {"subscription server", Reason::Restart, [this] { subscriptions_.Stop(); }},
  };
  if (reason == Reason::End) storage_->Database.EndWaits();
  for (const auto& step : steps) {
    if (step.Least > reason) continue;
    logger::Debug("stopping {}", step.Name);
    RunGuarded(step.Name, step.Stop);
  }
  front_.Set(nullptr);
  server_.reset();
}

std::string Panel::alertsFile() const {
  return storage_->Environment.GetDBFolderPath() + "/alerts-to-send.json";
}

void Panel::KeepAlerts() {
  if (!hasLoadedAlerts_) return;  // the file still has what the former process has left
  logger::WarnIfFailed(Outbox.Store(alertsFile()), "keep the alerts that have not arrived");
}

void Panel::RestartCore() {
  if (const auto restarted = Wings.Core.Xray.RestartXray(core::Force::Yes); !restarted)
    logger::Error("Restart xray failed: {}", restarted.error().Text);
}

std::string Panel::Address() const {
  const AllSetting settings = storage_->Settings.GetAllSetting().value_or(AllSetting());
  std::string host = settings.WebDomain;
  if (host.empty()) host = settings.WebListen;
  if (host.empty() || host == "0.0.0.0" || host == "::") host = net::OwnAddress();
  if (host.empty()) host = "localhost";
  const bool secure = !settings.WebCertFile.empty() || !settings.WebKeyFile.empty();
  return fmt::format("{}://{}{}", secure ? "https" : "http",
                     JoinHostPort(host, storage_->Settings.PanelPort(settings)),
                     web::EscapeBasePath(storage_->Settings.GetBasePath().value_or("/")));
}

Result<void> Panel::listen() {
  const std::string address = TRY(storage_->Settings.Get<&AllSetting::WebListen>());
  const std::int64_t port = TRY(storage_->Settings.GetWebPort());
  const std::string place = fmt::format("{} {}", address, port);
  if (listener_ && place == listensAt_) return {};
  listener_.reset();
  port_ = 0;
  auto opened = web::Listener::Open(address, static_cast<std::uint16_t>(port));
  lacksAddress_ = !opened && opened.error().Is(web::AddressMissing);
  if (lacksAddress_) {
    logger::Error("{}; until the machine has this address, the panel listens at 127.0.0.1",
                  opened.error().Text);
    opened = web::Listener::Open("127.0.0.1", static_cast<std::uint16_t>(port));
  }
  listener_ = TRY(std::move(opened));
  listensAt_ = lacksAddress_ ? "" : place;
  port_ = port;
  return {};
}

bool Panel::HasAddressNow() const {
  if (!lacksAddress_) return false;
  const auto address = storage_->Settings.Get<&AllSetting::WebListen>();
  return address && web::Listener::Open(*address, 0).has_value();
}

}  // namespace app
