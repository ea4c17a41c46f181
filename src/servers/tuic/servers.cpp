#include "servers/tuic/servers.h"

#include <set>

#include "base/logger.h"
#include "model/ports.h"

namespace servers::tuic {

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
  for (const Instance& instance : instances) (void)ensure(instance);
}

void Servers::Remove(std::int64_t inboundId) {
  const std::lock_guard lock(mutex_);
  if (const auto server = servers_.find(inboundId); server != servers_.end()) stop(server);
  failures_.erase(inboundId);
}

void Servers::StopAll() {
  const std::lock_guard lock(mutex_);
  while (!servers_.empty()) stop(servers_.begin());
}

std::vector<ClientTrafficDelta> Servers::CollectClientTraffic() {
  const std::lock_guard lock(mutex_);
  for (const auto& [id, running] : servers_) uncollected_.Add(running.Server->CollectClientTraffic());
  return uncollected_.Take();
}

void Servers::RequeueClientTraffic(const std::vector<ClientTrafficDelta>& deltas) {
  const std::lock_guard lock(mutex_);
  uncollected_.Add(deltas);
}

std::vector<std::string> Servers::GetActiveClients(std::chrono::seconds window) {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> emails;
  for (const auto& [id, running] : servers_)
    std::ranges::move(running.Server->GetActiveEmails(window), std::back_inserter(emails));
  return emails;
}

Result<void> Servers::ensure(const Instance& instance) {
  TRY(UserRegistry::ValidateClients(instance.Clients));
  const std::string structure = StructuralFingerprint(instance);
  const auto known = servers_.find(instance.Id);
  if (known != servers_.end() && !instance.Clients.empty() && known->second.Structure == structure) {
    update(known->second, instance);
    return {};
  }
  if (known != servers_.end()) stop(known);
  if (instance.Clients.empty()) return {};

  auto server = start(instance);
  if (!server) {
    std::string& logged = failures_[instance.Id];
    if (logged != server.error().Text && instance.Server.LogLevel != "error")
      logger::Warning("tuic: inbound {} ({}): failed to start server: {}", instance.Id, instance.Tag,
                      server.error().Text);
    logged = server.error().Text;
    return tl::unexpected(std::move(server).error());
  }
  failures_.erase(instance.Id);
  servers_[instance.Id] = {*std::move(server), structure, UsersFingerprint(instance)};
  return {};
}

void Servers::update(Running& running, const Instance& instance) {
  running.Server->UpdateRuntimeSettings(instance.Tag, instance.Server.CongestionControl,
                                        instance.Server.LogLevel);
  std::string users = UsersFingerprint(instance);
  if (running.Users == users) return;
  running.Server->UpdateUsers(instance.Clients);
  running.Users = std::move(users);
}

Result<std::unique_ptr<Server>> Servers::start(const Instance& instance) {
  const std::int64_t port = TuicRelayPort(instance.Id);
  const RelayAccess relay{
      .Gate = gates_.At(port),
      .Address = {net::Ip::FromBytes({"\x7f\0\0\1", 4}), static_cast<std::uint16_t>(port)},
      .Password = relayPassword_};
  auto server = Server::Start(relay, instance);
  if (!server)
    return Wrap(std::move(server).error(), "tuic: start server on {} for {}", instance.BindTo(), instance.Id);
  return server;
}

void Servers::stop(RunningServers::iterator server) {
  server->second.Server->Close();
  uncollected_.Add(server->second.Server->CollectClientTraffic());  // with the last bytes
  servers_.erase(server);
}

}  // namespace servers::tuic
