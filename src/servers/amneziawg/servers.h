// The AmneziaWG servers of this panel, one for each inbound, in user space or in the host's kernel. Without
// servers it has no thread.
#pragma once

#include "base/process/environment.h"
#include "servers/amneziawg/ipv6_aliases.h"
#include "servers/amneziawg/kernel_interfaces.h"
#include "servers/amneziawg/kernel_peers.h"
#include "servers/amneziawg/server.h"
#include "servers/inbound_servers.h"

namespace servers::amneziawg {

// Has either a server in user space or an interface in the kernel.
struct RunningServer {
  std::unique_ptr<amneziawg::Server> Server;
  std::string Structure;  // see StructureOf

  std::optional<KernelInterface> Interface;
};

// Returns a text that differs if a server in user space can't take the instance while it runs.
std::string StructureOf(const Instance& instance);

class Servers final : public InboundServers<Instance, RunningServer> {
 public:
  // Whatever these members refer to must outlive the servers.
  struct Sources {
    std::string RelaySecret;  // see RelayId
    const ::Environment& Environment;  // AMNEZIAWGNET_DEBUG=1 writes handshakes to the log
    KernelInterfaces::Runner RunOnHost = KernelInterfaces::RunOnHost;
    Clock Now = SystemClock;
  };
  explicit Servers(Sources sources);

  std::vector<ClientTrafficDelta> CollectClientTraffic() override;
  std::vector<std::string> GetActiveClients() const override;
  ClientIPs GetClientIPs() const override;

  bool HasRunningInUserSpace() const;

  // For `peers`, see Server::Diagnose. Without a server in user space, nothing but `Running` is set.
  Diagnostics Diagnose(std::int64_t inboundId, std::span<const Peer> peers) const;

 private:
  Result<std::unique_ptr<RunningServer>> start(const Instance& instance) override REQUIRES(mutex_);
  Result<bool> update(RunningServer& running, const Instance& instance) override REQUIRES(mutex_);
  Result<void> stop(std::int64_t inboundId, RunningServer& running) override REQUIRES(mutex_);
  void removeLeftovers(const std::set<std::int64_t>& wanted) override REQUIRES(mutex_);
  std::string describeFailure(const Instance& instance, const std::string& reason) const override;
  std::string describeRemoval(std::int64_t inboundId, const RunningServer& running) const override;

  Result<std::unique_ptr<RunningServer>> startInUserSpace(const Instance& instance) REQUIRES(mutex_);
  void addFromUserSpace(ClientIPs& clients) const;
  void noteWhereabouts() REQUIRES(mutex_);
  void collect(RunningServer& running) REQUIRES(mutex_);
  void readKernelPeers(RunningServer& running) REQUIRES(mutex_);

  const Sources sources_;
  Ipv6Aliases aliases_;
  Whereabouts whereabouts_ GUARDED_BY(mutex_);  // of the clients in user space
  UnixMs whereaboutsNoted_ GUARDED_BY(mutex_) = 0;
  KernelInterfaces kernel_ GUARDED_BY(mutex_);
  KernelPeers peers_;
  UncollectedTraffic uncollected_ GUARDED_BY(mutex_);
};

}  // namespace servers::amneziawg
