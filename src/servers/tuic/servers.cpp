/*
 * Keeps running servers in step with their inbounds, and gathers traffic, activity and addresses
 * from them. A running server takes new clients, runtime settings and certificates in place; for
 * other changes `update` returns false, as it does when no clients are left. Traffic of stopped
 * servers waits in `uncollected_` for the next collection.
 */
#include "servers/tuic/servers.h"

#include "model/protocols.h"

namespace servers::tuic {
namespace {

constexpr std::chrono::seconds activeWindow(30);

}  // namespace

std::vector<ClientTrafficDelta> Servers::CollectClientTraffic() {
  const LockGuard lock(mutex_);
  // Adds to what stopped servers have left, so that Take returns both together.
  for (const auto& [id, server] : running()) uncollected_.Add(server->Server->CollectClientTraffic());
  return uncollected_.Take();
}

std::vector<std::string> Servers::GetActiveClients() const {
  const LockGuard lock(mutex_);
  std::vector<std::string> emails;
  for (const auto& [id, server] : running())
    std::ranges::move(server->Server->GetActiveEmails(activeWindow), std::back_inserter(emails));
  return emails;
}

ClientIPs Servers::GetClientIPs() const {
  const LockGuard lock(mutex_);
  ClientIPs clients;
  for (const auto& [id, server] : running()) server->Server->AddClientIPs(clients);
  return clients;
}

bool Servers::EndFrom(const std::string& email, const std::string& address) {
  const LockGuard lock(mutex_);
  for (const auto& [id, server] : running()) server->Server->EndFrom(email, address);
  // True even if no connection matched.
  return true;
}

Result<bool> Servers::update(RunningServer& running, const Instance& instance) {
  const bool hasNewClients = running.Clients != instance.Clients;
  // Comes before any change, as UpdateUsers needs valid clients.
  if (hasNewClients) TRY(UserRegistry::ValidateClients(instance.Clients));
  if (instance.Clients.empty()) return false;
  const bool needsNewServer = running.Structure != StructuralFingerprint(instance);
  const std::string certificate = CertificateFingerprint(instance);
  const bool hasNewCertificate = running.Certificate != certificate;
  const Result<void> canStart =
      needsNewServer || hasNewCertificate ? CheckInstance(instance) : Result<void>();
  // If the new structure can't start, the old server goes on, but with the new clients and runtime
  // settings. So when the packet size is raised beyond its limit and a client removed at once,
  // that client is still cut off, and then the error is returned.
  if (needsNewServer && canStart) return false;
  running.Server->UpdateRuntimeSettings(instance.Tag, instance.Server.CongestionControl,
                                        instance.Server.LogLevel);
  if (hasNewClients) {
    running.Server->UpdateUsers(instance.Clients);
    running.Clients = instance.Clients;
  }
  TRY(canStart);  // only now, as those who have left must be gone
  if (hasNewCertificate) {
    TRY(running.Server->UpdateCertificate(instance));
    // Noted only after success, so a failed change counts as new again at the next update.
    running.Certificate = certificate;
  }
  return true;
}

Result<std::unique_ptr<RunningServer>> Servers::start(const Instance& instance) {
  if (instance.Clients.empty()) return Fail("tuic: inbound {} has no clients", instance.Id);
  const Relay relay = RelayOn(RelayPort("tuic", instance.Id), relaySecret_);
  auto server = TRY(Wrap(Server::Start(relay, instance), "tuic: start server on {} for {}", instance.BindTo(),
                         instance.Id));
  return std::make_unique<RunningServer>(std::move(server), StructuralFingerprint(instance),
                                         CertificateFingerprint(instance), instance.Clients);
}

Result<void> Servers::stop(std::int64_t, RunningServer& running) {
  // Closing comes first, as bytes moved between a collection and the close would be lost.
  running.Server->Close();
  uncollected_.Add(running.Server->CollectClientTraffic());  // with the last bytes
  return {};
}

std::string Servers::describeFailure(const Instance& instance, const std::string& reason) const {
  if (instance.Server.LogLevel == "error") return "";
  return fmt::format("tuic: inbound {} ({}): failed to start server: {}", instance.Id, instance.Tag, reason);
}

}  // namespace servers::tuic
