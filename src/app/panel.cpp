#include "app/panel.h"

#include <filesystem>

#include "app/panel_server.h"
#include "base/encoding.h"
#include "base/logger.h"
#include "base/random.h"
#include "core/program/executable.h"
#include "core/template/dns.h"
#include "net/own_address.h"
#include "runtime/local.h"
#include "web/base_path.h"

namespace app {
namespace {

constexpr std::size_t workers = 64;  // many requests do nothing but wait for another machine

// Nobody has told where these documents are.
constexpr const char* sponsorSource = "";
constexpr const char* releaseSource = "";

// With which a protocol server of this process logs in at its ways into the core.
std::string relayPassword() { return Base64Encode(RandomBytes(24), Base64::UrlUnpadded); }

std::string probePage(const Storage& storage) {
  const std::string page = storage.Environment.Get("TOLVI_TUNNEL_PROBE_URL");
  return page.empty() ? storage.Settings.GetXrayOutboundTestUrl().value_or("") : page;
}

Result<void> checkDns(const std::string& text) {
  TRY(core::ParseDNS(text));
  return {};
}

void stopCore(core::XrayService& xray) {
  const auto stopped = xray.StopXray();
  if (!stopped && !stopped.error().Is(core::XrayNotRunning))
    logger::Error("stop xray failed: {}", stopped.error().Text);
}

}  // namespace

Result<std::unique_ptr<Panel>> Panel::Open(const ::Environment& environment, Hooks hooks, Clock clock) {
  return Open(TRY(Storage::Open(environment, clock)), std::move(hooks), clock);
}

Result<std::unique_ptr<Panel>> Panel::Open(std::unique_ptr<Storage> storage, Hooks hooks, Clock clock) {
  auto newUser = storage->Writer.Run(store::EnsureFirstUser);
  if (!newUser) return Wrap(newUser.error(), "Error creating the first panel user");
  auto languages = TRY(web::Languages::Load());
  return std::unique_ptr<Panel>(new Panel(std::move(storage), *std::move(newUser), std::move(languages),
                                          std::move(hooks), std::move(clock)));
}

Panel::Panel(std::unique_ptr<Storage> storage, std::optional<store::FirstUser> newUser,
             web::Languages languages, Hooks hooks, Clock clock)
    : Now(std::move(clock)),
      Stored(std::move(storage)),
      NewUser(std::move(newUser)),
      ProcessStart(Now()),
      Egress(Stored->Settings, [this](const std::string& tag) { return portInCore(tag); }),
      Documents(
          Http, [this] { return Egress.PanelEgressProxyURL(); }, Now),
      Sponsors(sponsorSource, Documents, Now),
      PanelRestart(hooks.Restart),
      PanelUpdate(Stored->Settings, Documents, Now,
                  {.Version = GetPanelVersion(),
                   .Releases = releaseSource,
                   .Updater = Stored->Environment.Get("TOLVI_UPDATER"),
                   .StatusFile = Stored->Environment.GetDBFolderPath() + "/update-status.json",
                   .Updated = hooks.Replace}),
      Users(Stored->Database, Stored->Writer, Stored->Settings, Now, net::CheckLogin),
      ApiTokens(Stored->Database, Stored->Writer, Now),
      SettingsPage(Stored->Database, Stored->Writer, Stored->Settings,
                   {.JsonDns = checkDns, .HoldsPort = [this](std::int64_t port) { return port == port_; }}),
      Languages(std::move(languages)),
      FrontEnd(web::FrontEndFiles()),
      LoginLimiter(Now),
      CoreLoader(core::Loader::Create(Stored->Environment)),
      CoreConfig({.Database = Stored->Database, .Settings = Stored->Settings},
                 {.CoreLoader = *CoreLoader,
                  .LogFolder = Stored->Environment.GetLogFolder(),
                  .Servers = {.TuicPassword = relayPassword(), .AmneziaWGPassword = relayPassword()}}),
      Xray(Stored->Environment, *CoreLoader, TuicRelays,
           {.GetXrayConfig = [this] { return CoreConfig.GetXrayConfig(); },
            .RestartXrayOnClientDisable =
                [this] { return Stored->Settings.Get<&AllSetting::RestartXrayOnClientDisable>(); },
            .Crashed = [this](const Error& error) { Publish({.Type = "xray.crash", .Data = error.Text}); }}),
      Template(Stored->Settings,
               {.CoreLoader = *CoreLoader, .CoreVersion = [this] { return Xray.GetXrayVersion(); }}),
      Geodata(core::GeodataFolder(Stored->Environment)),
      TunnelMonitor(Http, {.Page = [this] { return probePage(*Stored); },
                           .Proxy = [this] { return Egress.PanelEgressProxyURL(); },
                           .CoreRuns = [this] { return Xray.IsXrayRunning(); },
                           .RestartCore = [this] { return Xray.RestartXray(core::Force::Yes); }}),
      Monitor({.Environment = Stored->Environment,
               .Database = Stored->Database,
               .Settings = Stored->Settings,
               .Xray = Xray,
               .Http = Http,
               .Echoes = host::EchoServices::Of(Stored->Environment),
               .Publish = [this](Event event) { Publish(std::move(event)); }},
              Now),
      Runtime(Stored->Database, std::make_shared<runtime::Local>(Xray, runtime::ProtocolServers())),
      ClientTombstones(Now),
      ClientTables(ClientTombstones),
      ChangeHooks{.NeedRestart = [this] { Xray.SetToNeedRestart(); }},
      InboundClients(Stored->Database, Stored->Writer, Stored->Settings, ClientTables, Runtime, InboundLocks,
                     ChangeHooks, Now),
      Directory(Stored->Database, Stored->Writer, InboundClients, ClientTombstones, Now),
      BulkClients(Stored->Database, Stored->Writer, InboundClients, ClientTombstones, Now),
      ClientResets(Stored->Database, Stored->Writer, InboundClients, BulkClients, ChangeHooks),
      ClientTransfer(Stored->Database, Stored->Writer, BulkClients, ClientTombstones),
      Devices(Stored->Database, Now),
      Inbounds({.Database = Stored->Database,
                .Writer = Stored->Writer,
                .Settings = Stored->Settings,
                .Tables = ClientTables,
                .Template = Template,
                .Router = Runtime,
                .Locks = InboundLocks},
               ChangeHooks, Now),
      Workers(workers) {}

Panel::~Panel() { Stop(); }

Result<void> Panel::Start() {
  TRY(listen());
  server_ = TRY(PanelServer::Start(*this, listener_));
  {
    const std::lock_guard lock(eventsMutex_);
    events_ = server_->Events();
  }
  const bool first = !std::exchange(begun_, true);
  if (first) startCore();  // a restart of the server leaves it as it is, running or stopped
  server_->StartJobs();
  if (first && Stored->Environment.Get("TOLVI_TUNNEL_MONITOR") == "true")
    tunnelWatch_.Start("tunnel monitor", [this](const Context& context) { TunnelMonitor.Run(context); });
  return {};
}

bool Panel::HasCore() const {
  std::error_code error;
  return std::filesystem::exists(core::GetBinaryPath(Stored->Environment), error);
}

void Panel::startCore() {
  if (!HasCore())
    return logger::Warning("start xray failed: no core at {}", core::GetBinaryPath(Stored->Environment));
  if (const auto started = Xray.RestartXray(core::Force::Yes); !started)
    logger::Warning("start xray failed: {}", started.error().Text);
}

void Panel::Publish(Event event) {
  const std::lock_guard lock(eventsMutex_);
  if (events_) events_->Publish(std::move(event));
}

Result<void> Panel::Restart() {
  stop(Reason::Restart);
  TRY(Start());
  logger::Info("Web server restarted successfully.");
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
  // From top to bottom. Over a restart the core and the protocol servers go on. What has no function waits
  // for its room.
  const struct {
    const char* Name;
    Reason Least;
    std::function<void()> Stop;
  } steps[] = {
      {"tunnel monitor", Reason::End, [this] { tunnelWatch_.Stop(); }},
      {"requests", Reason::Restart, ofServer(&PanelServer::StopRequests)},
      {"jobs", Reason::Restart, ofServer(&PanelServer::StopJobs)},
      {"TUIC servers, with their traffic", Reason::End, {}},
      {"MTProto servers", Reason::End, {}},
      {"AmneziaWG servers, with their traffic", Reason::End, {}},
      {"core", Reason::End, [this] { stopCore(Xray); }},
      {"the core's traffic that is not booked yet", Reason::End, {}},
      {"events", Reason::Restart, ofServer(&PanelServer::StopEvents)},
      {"history of the machine's figures", Reason::Restart, [this] { Monitor.PersistSystemMetrics(); }},
      {"Telegram bot", Reason::Restart, {}},
      {"Discord bot", Reason::Restart, {}},
      {"live data", Reason::Restart, ofServer(&PanelServer::StopLiveData)},
      {"subscription server", Reason::Restart, {}},
  };
  for (const auto& step : steps) {
    if (!step.Stop || step.Least > reason) continue;
    logger::Debug("stopping {}", step.Name);
    RunGuarded(step.Name, step.Stop);
  }
  server_.reset();
}

void Panel::RestartCore() {
  if (const auto restarted = Xray.RestartXray(core::Force::Yes); !restarted)
    logger::Error("Restart xray failed: {}", restarted.error().Text);
}

std::optional<std::int64_t> Panel::portInCore(const std::string& inboundTag) const {
  if (!Xray.IsXrayRunning()) return std::nullopt;
  const auto config = Xray.CurrentProcess()->GetConfig();
  const auto inbound = std::ranges::find(config->InboundConfigs, inboundTag, &core::InboundConfig::Tag);
  return inbound == config->InboundConfigs.end() ? 0 : inbound->Port;
}

std::string Panel::Address() const {
  const AllSetting settings = Stored->Settings.GetAllSetting().value_or(AllSetting());
  std::string host = settings.WebDomain;
  if (host.empty()) host = settings.WebListen;
  if (host.empty() || host == "0.0.0.0" || host == "::") host = net::OwnAddress();
  if (host.empty()) host = "localhost";
  if (host.contains(':')) host = "[" + host + "]";
  const bool secure = !settings.WebCertFile.empty() || !settings.WebKeyFile.empty();
  return fmt::format("{}://{}:{}{}", secure ? "https" : "http", host, Stored->Settings.PanelPort(settings),
                     web::EscapeBasePath(Stored->Settings.GetBasePath().value_or("/")));
}

Result<void> Panel::listen() {
  const std::string address = TRY(Stored->Settings.Get<&AllSetting::WebListen>());
  const std::int64_t port = TRY(Stored->Settings.GetWebPort());
  const std::string place = fmt::format("{} {}", address, port);
  if (listener_ && place == listensAt_) return {};
  listener_.reset();
  port_ = 0;
  listener_ = TRY(web::Listener::Open(address, static_cast<std::uint16_t>(port)));
  listensAt_ = place;
  port_ = port;
  return {};
}

}  // namespace app
