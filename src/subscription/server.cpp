#include "subscription/server.h"

#include "base/logging/logger.h"
#include "base/text/host_port.h"
#include "base/threads/errand.h"
#include "net/url.h"
#include "subscription/collect/external_sources.h"
#include "subscription/routing/resolver.h"

namespace subscription {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t workers = 2 * ExternalSources::MostWaiting;
constexpr int secondsBetweenAttempts = 5;

// Apps refuse a certificate that isn't for the host that they ask for. If it is for the domain, they are sent
// there, and otherwise they get their subscriptions as before there was a certificate.
std::string hostOverTls(web::ServerTls& tls, const AllSetting& settings, const std::string& asked) {
  // A request that names no port came to port 80. If that isn't this server's own, it is a proxy's, as is
  // 443.
  const std::string_view usual = settings.SubPort == 80 ? "80" : "";
  const auto [host, port] = SplitHostPort(asked).value_or(HostPort{WithoutBrackets(asked), usual});
  std::string name(host);
  if (!tls.IsFor(name)) name = settings.SubDomain;
  if (name.empty() || !tls.IsFor(name)) return "";
  return port.empty() ? Bracketed(name) : fmt::format("{}:{}", Bracketed(name), port);
}

}  // namespace

// Start makes the first attempt to serve. From then until Stop, only the upkeep's thread opens and closes the
// server; what others read is atomic or Guarded. While `failure_` is set, it tries again every five seconds.
// The listener outlives Stop, until a start finds another port or subscriptions switched off.

void Server::Start() {
  if (upkeep_) return;
  tryToServe();
  upkeep_.emplace().Start("subscription server", [this](const Context& context) {
    for (int second = 1; context.Sleep(1s); ++second) {
      storeVisits();
      if (second % secondsBetweenAttempts == 0 && !failure_.empty()) tryToServe();
    }
  });
}

void Server::Stop() {
  if (!upkeep_) return;
  upkeep_.reset();
  if (server_ && !server_->Stop()) logger::Debug("Error stopping sub server: requests were still running");
  server_.reset();
  failure_.clear();
  storeVisits();
}

// A failure that lasts is logged once.
void Server::tryToServe() {
  const auto served = serve();
  const std::string failure = served ? "" : served.error().Text;
  if (!served && failure != failure_)
    logger::Error("Error starting sub server: {}; trying again in 5 s", failure);
  failure_ = failure;
  if (!served) trouble_.Set(failure);
}

Result<void> Server::serve() {
  const AllSetting settings = TRY(sources_.Settings.GetAllSetting());
  if (!settings.SubEnable) {
    trouble_.Set("");
    closeListener();
    return {};
  }
  sources_.Routing.LoadStored();
  TRY(listen(settings));
  const auto site = TRY(Site::Open(sources_, settings));
  if (!workers_) workers_.emplace(workers);

  isBehindProxy_ = !settings.SubURI.empty();
  tls_.Set(TRY(loadTls({settings.SubCertFile, settings.SubKeyFile, ""})));
  const web::ServerOptions options{
      .Tls = tls_.Get(),
      .HostOverTls = [tls = tls_.Get(),
                      settings](const std::string& asked) { return hostOverTls(*tls, settings, asked); },
      .AnsweredAtOnce = [site](const web::Request& request) { return site->IsAsset(request); },
      .StallLimit = 30s,
  };
  server_ = TRY(web::Server::Start(
      listener_, options, [site](web::Request& request) { return site->Answer(request); }, *workers_));
  trouble_.Set("");
  logger::Info("Sub server running {} on {}:{}", options.Tls ? "HTTPS" : "HTTP",
               net::HostWithoutPort(settings.SubListen), listener_->Port());
  return {};
}

// Returns null for plain HTTP, which is served if no certificate is configured. hostOverTls tells who is
// answered without TLS all the same.
Result<std::shared_ptr<web::ServerTls>> Server::loadTls(const web::ServerTls::Files& files) const {
  if (files.Certificate.empty() && files.Key.empty()) return nullptr;
  return web::ServerTls::LoadOrStandIn(files, clock_, tls_.Get());
}

std::string Server::Trouble() const {
  if (std::string trouble = trouble_.Get(); !trouble.empty()) return trouble;
  const auto shown = Certificate();
  // One that has ended is told as such.
  if (!shown || shown->IsTrusted || shown->NotAfter <= clock_()) return "";
  return "no authority vouches for their certificate, so apps that check it can't fetch them";
}

std::optional<net::ServedCertificate> Server::Certificate() const {
  const auto tls = tls_.Get();
  if (!tls || isBehindProxy_ || !IsServing()) return std::nullopt;
  return sources_.Certificates.Find(tls->Shown());
}

std::string Server::CertificateTrouble() const {
  const auto tls = tls_.Get();
  return tls && IsServing() ? tls->Trouble() : "";
}

Result<void> Server::listen(const AllSetting& settings) {
  const std::string place = fmt::format("{} {}", settings.SubListen, settings.SubPort);
  if (listener_ && place == listensAt_) return {};
  closeListener();
  listener_ = TRY(web::Listener::Open(settings.SubListen, static_cast<std::uint16_t>(settings.SubPort)));
  listensAt_ = place;
  port_ = settings.SubPort;
  return {};
}

void Server::closeListener() {
  listener_.reset();
  port_ = 0;
}

void Server::storeVisits() {
  const Errand errand(sources_.Database.UntilReplaced());
  sources_.Devices.StoreSightings();
  sources_.Fetches.Store();
}

}  // namespace subscription
