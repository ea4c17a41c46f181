#include "servers/amneziawg/servers.h"

#include "base/text/text.h"
#include "model/protocols.h"
#include "servers/amneziawg/tunnel.h"

namespace servers::amneziawg {
namespace {

constexpr UnixMs whereaboutsPeriod = 30'000;

}  // namespace

std::string StructureOf(const Instance& instance) {
  return fmt::format("{}|{}|{}", EffectiveMTU(instance.Server.MTU, instance.Server.S4),
                     Join(instance.Addresses(), ","),
                     ListenAddress(instance.Listen).value_or(net::Ip()).Text());
}

Servers::Servers(Sources sources)
    : sources_(std::move(sources)),
      whereabouts_(sources_.Environment.GetDBFolderPath() + "/amneziawg-clients.json"),
      kernel_(sources_.Environment.GetDBFolderPath() + "/amneziawg", sources_.RunOnHost) {}

std::vector<ClientTrafficDelta> Servers::CollectClientTraffic() {
  const LockGuard lock(mutex_);
  for (const auto& [id, server] : running()) {
    collect(*server);
    if (server->Interface) kernel_.KeepRules(*server->Interface);
  }
  noteWhereabouts();
  return uncollected_.Take();
}

std::vector<std::string> Servers::GetActiveClients() const {
  std::vector<std::string> emails = peers_.GetOnlineClients(sources_.Now());
  ClientIPs inUserSpace;
  addFromUserSpace(inUserSpace);
  for (const auto& [email, sightings] : inUserSpace) emails.push_back(email);
  return emails;
}

ClientIPs Servers::GetClientIPs() const {
  ClientIPs clients = peers_.GetClientIPs();
  addFromUserSpace(clients);
  return clients;
}

void Servers::addFromUserSpace(ClientIPs& clients) const {
  const LockGuard lock(mutex_);
  for (const auto& [id, server] : running())
    if (server->Server) server->Server->AddClientIPs(clients, sources_.Now());
}

bool Servers::HasRunningInUserSpace() const {
  const LockGuard lock(mutex_);
  return std::ranges::any_of(running(), [](const auto& server) { return server.second->Server != nullptr; });
}

Diagnostics Servers::Diagnose(std::int64_t inboundId, std::span<const Peer> peers) const {
  const LockGuard lock(mutex_);
  const auto server = running().find(inboundId);
  const bool isInUserSpace = server != running().end() && server->second->Server;
  return isInUserSpace ? server->second->Server->Diagnose(peers) : Diagnostics();
}

Result<std::unique_ptr<RunningServer>> Servers::start(const Instance& instance) {
  if (!instance.Server.KernelMode) return startInUserSpace(instance);
  auto running = std::make_unique<RunningServer>();
  running->Interface = TRY(kernel_.Start(instance));
  peers_.Forget(instance.Id);
  return running;
}

Result<std::unique_ptr<RunningServer>> Servers::startInUserSpace(const Instance& instance) {
  TRY(kernel_.RemoveLeftover(instance.Id));  // it would hold the port
  const Result<net::Ip> address = ListenAddress(instance.Listen);
  if (!address) logger::Warning("amneziawgnet: {}; using dual-stack wildcard", address.error().Text);
  const Server::Options options{.Relay = RelayOn(RelayPort("amneziawg", instance.Id), sources_.RelaySecret),
                                .Listen = address.value_or(net::Ip()),
                                .LogsHandshakes = !sources_.Environment.Get("AMNEZIAWGNET_DEBUG").empty()};
  auto running = std::make_unique<RunningServer>();
  running->Server = TRY(Server::Start(options, instance));
  running->Server->Greet(whereabouts_.Of(instance.Id, sources_.Now()));
  running->Structure = StructureOf(instance);
  aliases_.Set(instance.Id, Ipv6AliasesOf(instance));
  logger::Info("amneziawgnet: started embedded interface {} for inbound {}", instance.InterfaceName(),
               instance.Id);
  return running;
}

Result<bool> Servers::update(RunningServer& running, const Instance& instance) {
  if (instance.Server.KernelMode != running.Interface.has_value()) return false;
  if (!running.Interface) {
    if (running.Structure != StructureOf(instance)) return false;
    const Result<void> updated = running.Server->Update(instance);
    aliases_.Set(instance.Id, Ipv6AliasesOf(instance));  // even if only the port is taken
    TRY(updated);
    return true;
  }
  if (running.Interface->Served.Peers != instance.Peers)
    readKernelPeers(running);  // some may be about to leave
  return kernel_.Update(*running.Interface, instance);
}

Result<void> Servers::stop(std::int64_t inboundId, RunningServer& running) {
  collect(running);
  if (running.Server) {
    whereabouts_.Note(inboundId, running.Server->Connected(sources_.Now()));
    whereabouts_.Store(sources_.Now());
  }
  if (running.Interface) {
    TRY(kernel_.Remove(*running.Interface));
    peers_.Forget(inboundId);
  }
  aliases_.Set(inboundId, {});
  return {};
}

void Servers::removeLeftovers(const std::set<std::int64_t>& wanted) {
  const Running& known = running();
  const auto isKnown = [&](std::int64_t id) { return wanted.contains(id) || known.contains(id); };
  for (const std::int64_t id : kernel_.FindLeftovers(isKnown))
    if (const auto removed = kernel_.RemoveLeftover(id); !removed)
      logger::Warning("amneziawgkern: stopping recovered inbound {}: {}", id, removed.error().Text);
    else logger::Info("amneziawgkern: stopped recovered kernel interface for inbound {}", id);
}

std::string Servers::describeFailure(const Instance& instance, const std::string& reason) const {
  if (instance.Server.KernelMode)
    return fmt::format("amneziawgkern: ensure inbound {}: {}", instance.Id, reason);
  return fmt::format("amneziawgnet: reconcile failed for inbound {}: {}", instance.Id, reason);
}

std::string Servers::describeRemoval(std::int64_t inboundId, const RunningServer& running) const {
  if (running.Interface)
    return fmt::format("amneziawgkern: stopped kernel interface for removed inbound {}", inboundId);
  return fmt::format("amneziawgnet: stopped embedded interface for removed inbound {}", inboundId);
}

// Is called again and again, as a panel that is killed can't note anything at its end.
void Servers::noteWhereabouts() {
  const UnixMs now = sources_.Now();
  if (std::abs(now - whereaboutsNoted_) < whereaboutsPeriod) return;
  whereaboutsNoted_ = now;
  for (const auto& [id, server] : running())
    if (server->Server) whereabouts_.Note(id, server->Server->Connected(now));
  whereabouts_.Store(now);
}

void Servers::collect(RunningServer& running) {
  if (!running.Server) return readKernelPeers(running);
  uncollected_.Add(running.Server->CollectTraffic());
}

void Servers::readKernelPeers(RunningServer& running) {
  if (!running.Interface) return;
  const auto dump = kernel_.Dump(*running.Interface);
  auto reading = dump ? ParseDump(*dump) : tl::unexpected(dump.error());
  if (logger::WarnIfFailed(reading, "amneziawg job: reading counters for {}", running.Interface->Config.Name))
    return;
  const bool isFirst = std::exchange(running.Interface->TakenOver, false);
  uncollected_.Add(peers_.Read(running.Interface->Served, *reading, sources_.Now(),
                               isFirst ? KernelPeers::Counted::Skip : KernelPeers::Counted::Return));
}

}  // namespace servers::amneziawg
