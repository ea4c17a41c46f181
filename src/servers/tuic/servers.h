// The TUIC servers of this panel, one for each inbound that has a client. Without servers it has no thread.
#pragma once

#include "servers/inbound_servers.h"
#include "servers/tuic/server.h"

namespace servers::tuic {

struct RunningServer {
  std::unique_ptr<tuic::Server> Server;
  std::string Structure;  // fingerprint of the instance
  std::vector<TuicClientSettings> Clients;
};

class Servers final : public InboundServers<Instance, RunningServer> {
 public:
  // The gates must outlive it.
  Servers(RelayGates& gates, std::string relayPassword)
      : gates_(gates), relayPassword_(std::move(relayPassword)) {}

  // Returns one delta for each client with traffic since the last call, including that of servers that were
  // stopped since.
  std::vector<ClientTrafficDelta> CollectClientTraffic();

  // Returns the emails of the clients that were active during this time.
  std::vector<std::string> GetActiveClients(std::chrono::seconds window);

  // Returns from where the clients are connected, and since when.
  ClientIPs GetClientIPs() const;

 private:
  Result<std::unique_ptr<RunningServer>> start(const Instance& instance) override;
  Result<bool> update(RunningServer& running, const Instance& instance) override;
  Result<void> stop(std::int64_t inboundId, RunningServer& running) override;
  std::string describeFailure(const Instance& instance, const std::string& reason) const override;

  RelayGates& gates_;
  const std::string relayPassword_;
  UncollectedTraffic uncollected_;
};

}  // namespace servers::tuic
