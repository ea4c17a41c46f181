// The AmneziaWG servers of this panel that run in user space, one for each inbound. Thread-safe; calls wait
// for each other, and for the threads of the servers.
//
//   amneziawg::Servers servers({.Gates = gates, .RelayPassword = password, .Environment = environment});
//   TRY(servers.Ensure(*amneziawg::InstanceFromInbound(inbound)));  // the inbound was saved
//   servers.Reconcile(allInstances);  // every 10 s
//
// Inbounds in kernel mode are not its concern: leave them out. Without servers it has no thread.
#pragma once

#include <map>
#include <mutex>

#include "base/environment.h"
#include "servers/amneziawg/ipv6_aliases.h"
#include "servers/amneziawg/server.h"

namespace servers::amneziawg {

class Servers {
 public:
  // They must outlive it.
  struct Sources {
    RelayGates& Gates;
    std::string RelayPassword;  // see core::ProtocolServers
    const ::Environment& Environment;  // AMNEZIAWGNET_DEBUG=1 writes handshakes to the log
  };
  explicit Servers(Sources sources) : sources_(std::move(sources)) {}

  // Starts the inbound's server or updates it while it runs. A new MTU, subnet or listen address takes a new
  // server, which ends all flows.
  Result<void> Ensure(const Instance& instance);

  // Makes these the only inbounds that are served. Failures are logged.
  void Reconcile(std::span<const Instance> instances);

  void Remove(std::int64_t inboundId);

  void StopAll();

  bool HasRunning() const;

  // For `peers`, see Server::Diagnose. Without a server, nothing but `Running` is set.
  Diagnostics Diagnose(std::int64_t inboundId, std::span<const Peer> peers) const;

 private:
  struct Running {
    std::unique_ptr<amneziawg::Server> Server;
    std::string Structure;  // changes with what takes a new server
  };
  using RunningServers = std::map<std::int64_t, Running>;  // by inbound id

  Result<void> ensure(const Instance& instance);
  Result<void> apply(const Instance& instance);
  void stop(RunningServers::iterator server);

  const Sources sources_;
  mutable std::mutex mutex_;
  Ipv6Aliases aliases_;
  RunningServers servers_;
  std::map<std::int64_t, std::string> failures_;  // the last that Reconcile has logged, by inbound id
};

}  // namespace servers::amneziawg
