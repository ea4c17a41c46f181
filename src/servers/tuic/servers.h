// The TUIC servers of this panel, one for each inbound that has a client. Without servers it has no thread.
#pragma once

#include "servers/inbound_servers.h"
#include "servers/tuic/server.h"

namespace servers::tuic {

struct RunningServer {
  std::unique_ptr<tuic::Server> Server;
  std::string Structure;  // fingerprint of the instance
  std::string Certificate;  // its fingerprint, too
  std::vector<TuicClientSettings> Clients;
};

class Servers final : public InboundServers<Instance, RunningServer> {
 public:
  // For the secret, see RelayId.
  explicit Servers(std::string relaySecret) : relaySecret_(std::move(relaySecret)) {}

  std::vector<ClientTrafficDelta> CollectClientTraffic() override;
  std::vector<std::string> GetActiveClients() const override;
  ClientIPs GetClientIPs() const override;
  bool EndFrom(const std::string& email, const std::string& address) override;

 private:
  Result<std::unique_ptr<RunningServer>> start(const Instance& instance) override;
  Result<bool> update(RunningServer& running, const Instance& instance) override;
  Result<void> stop(std::int64_t inboundId, RunningServer& running) override REQUIRES(mutex_);
  std::string describeFailure(const Instance& instance, const std::string& reason) const override;

  const std::string relaySecret_;
  UncollectedTraffic uncollected_ GUARDED_BY(mutex_);
};

}  // namespace servers::tuic
