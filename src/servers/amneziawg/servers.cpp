#include "servers/amneziawg/servers.h"

#include <set>

#include "base/logger.h"
#include "base/text.h"
#include "model/ports.h"
#include "servers/amneziawg/tunnel.h"

namespace servers::amneziawg {

Result<void> Servers::Ensure(const Instance& instance) {
  const std::lock_guard lock(mutex_);
  return ensure(instance);
}

void Servers::Reconcile(std::span<const Instance> instances) {
  const std::lock_guard lock(mutex_);
  std::set<std::int64_t> wanted;
  for (const Instance& instance : instances) wanted.insert(instance.Id);
  for (auto server = servers_.begin(); server != servers_.end();) {
    const auto next = std::next(server);
    if (!wanted.contains(server->first)) stop(server);
    server = next;
  }
  std::erase_if(failures_, [&](const auto& failure) { return !wanted.contains(failure.first); });
  for (const Instance& instance : instances) {
    const Result<void> ensured = ensure(instance);
    std::string& logged = failures_[instance.Id];
    const std::string failure = ensured ? "" : ensured.error().Text;
    if (!failure.empty() && failure != logged)
      logger::Warning("amneziawgnet: reconcile failed for inbound {}: {}", instance.Id, failure);
    logged = failure;
  }
}

void Servers::Remove(std::int64_t inboundId) {
  const std::lock_guard lock(mutex_);
  if (const auto server = servers_.find(inboundId); server != servers_.end()) stop(server);
}

void Servers::StopAll() {
  const std::lock_guard lock(mutex_);
  for (const auto& [id, running] : servers_) aliases_.Set(id, {});
  servers_.clear();
}

bool Servers::HasRunning() const {
  const std::lock_guard lock(mutex_);
  return !servers_.empty();
}

Diagnostics Servers::Diagnose(std::int64_t inboundId, std::span<const Peer> peers) const {
  const std::lock_guard lock(mutex_);
  const auto server = servers_.find(inboundId);
  return server == servers_.end() ? Diagnostics() : server->second.Server->Diagnose(peers);
}

Result<void> Servers::ensure(const Instance& instance) {
  Result<void> applied = apply(instance);
  if (applied) aliases_.Set(instance.Id, Ipv6AliasesOf(instance));
  else if (!servers_.contains(instance.Id)) aliases_.Set(instance.Id, {});
  return applied;
}

Result<void> Servers::apply(const Instance& instance) {
  const Result<net::Ip> address = ListenAddress(instance.Listen);
  const net::Ip listen = address.value_or(net::Ip());
  const std::string structure = fmt::format("{}|{}|{}", EffectiveMTU(instance.Server.MTU, instance.Server.S4),
                                            Join(instance.Addresses(), ","), listen.Text());
  const auto known = servers_.find(instance.Id);
  if (known != servers_.end() && known->second.Structure == structure)
    return known->second.Server->Update(instance);

  if (known != servers_.end()) servers_.erase(known);
  if (!address) logger::Warning("amneziawgnet: {}; using dual-stack wildcard", address.error().Text);
  const std::int64_t relayPort = AmneziaWGRelayPort(instance.Id);
  const Server::Options options{
      .Gate = sources_.Gates.At(relayPort),
      .Relay = {net::Ip::FromBytes({"\x7f\0\0\1", 4}), static_cast<std::uint16_t>(relayPort)},
      .RelayPassword = sources_.RelayPassword,
      .Listen = listen,
      .LogsHandshakes = !sources_.Environment.Get("AMNEZIAWGNET_DEBUG").empty()};
  auto server = TRY(Server::Start(options, instance));
  servers_[instance.Id] = {std::move(server), structure};
  logger::Info("amneziawgnet: started embedded interface {} for inbound {}", instance.InterfaceName(),
               instance.Id);
  return {};
}

void Servers::stop(RunningServers::iterator server) {
  aliases_.Set(server->first, {});
  logger::Info("amneziawgnet: stopped embedded interface for removed inbound {}", server->first);
  servers_.erase(server);
}

}  // namespace servers::amneziawg
