#include "servers/mtproto/proxy/proxy.h"

#include <sys/resource.h>

#include "base/logging/logger.h"
#include "net/io/tcp_listener.h"
#include "servers/mtproto/proxy/sessions.h"
#include "servers/mtproto/proxy/visit.h"
#include "servers/mtproto/proxy/whereabouts.h"

namespace servers::mtproto {
namespace {

// At most so long until the next look at whose time is over, in case the clock is set.
constexpr std::chrono::milliseconds longestReview = std::chrono::hours(1);

// Others must leave enough descriptors to clients.
std::size_t shareOfDescriptors(std::size_t divisor) {
  rlimit limit{};
  ::getrlimit(RLIMIT_NOFILE, &limit);
  return std::max<std::size_t>(limit.rlim_cur / divisor, 16);
}

}  // namespace

// Visits come in at the loop. Whoever turns out to be a client goes on in Sessions, on another thread. All
// else belongs to the loop's thread.
struct Proxy::Parts {
  Parts(const Config& config, Clock now)
      : Settings(config), Now(std::move(now)), Clients(config.Clients), Pending(config.MaxPendingPerIP) {}

  using Visits = std::list<std::unique_ptr<Visit>>;

  Result<void> Begin();
  void Accept(std::unique_ptr<net::TcpSocket> connection, const net::Endpoint& remote);
  void LeadAway(Visits::iterator visit);
  Site* SiteOf(const std::string& domain);
  void FollowClients();
  void EndUnwelcome();
  void End();

  const Config Settings;
  const Clock Now;
  mtproto::Clients Clients;
  std::optional<mtproto::Replays> Replays;
  PendingHandshakes Pending;
  std::unique_ptr<mtproto::Whereabouts> Whereabouts;
  std::unique_ptr<mtproto::Finder> Finder;
  std::map<std::string, std::unique_ptr<Site>> Sites;  // by domain
  std::unique_ptr<mtproto::Sessions> Sessions;
  Visits Unknown;  // the oldest first, like the strangers
  Visits Strangers;
  const std::size_t MostUnknown = shareOfDescriptors(8);  // each takes two, like the strangers
  const std::size_t MostStrangers = shareOfDescriptors(8);
  std::unique_ptr<net::Timer> Review;  // ends those who may not go on
  std::unique_ptr<net::TcpListener> Listener;
  std::unique_ptr<net::Loop> Loop;
};

Result<void> Proxy::Parts::Begin() {
  if (auto replays = mtproto::Replays::Open(Settings.ReplaysFile)) Replays.emplace(*std::move(replays));
  else {
    logger::Warning("used hellos will be forgotten at the next start: {}", replays.error().Text);
    Replays.emplace(TRY(mtproto::Replays::Open("")));
  }
  Whereabouts = std::make_unique<mtproto::Whereabouts>(*Loop, Settings.WhereaboutsFile, Clients);
  Finder = TRY(mtproto::Finder::Start(*Loop, Clients));
  Sessions = TRY(mtproto::Sessions::Start(Settings, Now));
  Review = std::make_unique<net::Timer>(*Loop, [this] { EndUnwelcome(); });
  Listener = TRY(net::TcpListener::Open(*Loop, Settings.BindTo, [this](auto connection, const auto& remote) {
    Accept(std::move(connection), remote);
  }));
  FollowClients();
  return {};
}

void Proxy::Parts::Accept(std::unique_ptr<net::TcpSocket> connection, const net::Endpoint& remote) {
  if (Unknown.size() >= MostUnknown) Unknown.pop_front();
  const auto place = Unknown.emplace(Unknown.end());
  *place = std::make_unique<Visit>(
      Visit::Sources{
          .Loop = *Loop,
          .Settings = Settings,
          .Clients = Clients,
          .Finder = *Finder,
          .Replays = *Replays,
          .Pending = Pending,
          .SiteOf = [this](const std::string& domain) { return SiteOf(domain); },
          .Now = Now,
      },
      std::move(connection), net::Path{.Local = Listener->Local(), .Remote = remote},
      Visit::Hooks{
          .Admitted =
              [this](Descriptor socket, ClientPtr client, std::string answer) {
                Sessions->Begin(std::move(socket), std::move(client), std::move(answer));
              },
          .LedAway = [this, place] { LeadAway(place); },
          .Ended = [this, place] { ((*place)->IsStranger() ? Strangers : Unknown).erase(place); },
      });
}

void Proxy::Parts::LeadAway(Visits::iterator visit) {
  Strangers.splice(Strangers.end(), Unknown, visit);
  if (Strangers.size() > MostStrangers) Strangers.pop_front();
}

Site* Proxy::Parts::SiteOf(const std::string& domain) {
  auto site = Sites.find(domain);
  if (site == Sites.end()) site = Sites.find(Clients.MainDomain());
  return site == Sites.end() ? nullptr : site->second.get();
}

void Proxy::Parts::FollowClients() {
  std::erase_if(Sites, [&](const auto& site) { return !Clients.HasDomain(site.first); });
  for (const std::string& domain : Clients.Domains()) {
    std::unique_ptr<Site>& site = Sites[domain];
    if (!site) site = std::make_unique<Site>(*Loop, domain, Settings.DomainFronting, Settings.Addresses);
  }
  EndUnwelcome();
}

void Proxy::Parts::EndUnwelcome() {
  Sessions->EndUnwelcome();
  const UnixMs now = Now();
  const UnixMs next = Clients.NextExpiry(now);
  if (next == 0) return;
  const auto time = std::min<std::chrono::milliseconds>(std::chrono::milliseconds(next - now), longestReview);
  Review->SetAt(net::Now() + time);
}

void Proxy::Parts::End() {
  Listener.reset();
  Unknown.clear();
  Strangers.clear();
  Sessions.reset();
  Sites.clear();
  Finder.reset();
  Whereabouts.reset();
  Review.reset();
}

Proxy::Proxy(std::unique_ptr<Parts> parts) : parts_(std::move(parts)) {}

Proxy::~Proxy() {
  parts_->Loop->Call([this] { parts_->End(); });
  parts_->Loop.reset();
}

Result<std::unique_ptr<Proxy>> Proxy::Start(const Config& config, Clock now) {
  auto parts = std::make_unique<Parts>(config, std::move(now));
  parts->Loop = TRY(net::Loop::Start("mtproto"));
  std::unique_ptr<Proxy> proxy(new Proxy(std::move(parts)));
  Result<void> begun;
  proxy->parts_->Loop->Call([&] { begun = proxy->parts_->Begin(); });
  TRY(begun);
  return proxy;
}

net::Endpoint Proxy::Local() const { return parts_->Listener->Local(); }

void Proxy::SetClients(const ClientList& list) {
  parts_->Loop->Call([&] {
    parts_->Clients.Set(list);
    parts_->FollowClients();
  });
}

std::map<std::string, Usage> Proxy::CurrentUsage() {
  std::map<std::string, Usage> usage;
  parts_->Loop->Call([&] {
    parts_->Sessions->Settle();
    for (const auto& [name, client] : parts_->Clients.All())
      usage.emplace_hint(usage.end(), name, Usage{client->Connections, client->BytesIn, client->BytesOut});
  });
  return usage;
}

bool Proxy::ResetQuota(const std::string& name) {
  bool isKnown = false;
  parts_->Loop->Call([&] {
    Client* const client = parts_->Clients.Find(name);
    isKnown = client != nullptr;
    if (client) client->Used = 0;
  });
  return isKnown;
}

}  // namespace servers::mtproto
