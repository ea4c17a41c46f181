// The TUIC servers of this panel, one for each inbound that has a client. Thread-safe; calls wait for each
// other, and for the threads of the servers.
//
//   tuic::Servers servers(gates, relayPassword);
//   TRY(servers.Ensure(TRY(tuic::InstanceFromInbound(inbound))));  // the inbound was saved
//   servers.Reconcile(allInstances);  // every 10 s
//
// Without servers it has no thread.
#pragma once

#include <map>
#include <mutex>

#include "servers/tuic/server.h"

namespace servers::tuic {

class Servers {
 public:
  // The gates must outlive it.
  Servers(RelayGates& gates, std::string relayPassword)
      : gates_(gates), relayPassword_(std::move(relayPassword)) {}

  // Starts the inbound's server, updates it while it runs, or replaces it if the change requires that. One
  // without clients is stopped. If the clients are invalid, a running server stays as it is.
  Result<void> Ensure(const Instance& instance);

  // Makes these the only inbounds that are served. Failures are logged.
  void Reconcile(std::span<const Instance> instances);

  void Remove(std::int64_t inboundId);

  void StopAll();

  // Returns one delta for each client with traffic since the last call, including that of servers that were
  // stopped since.
  std::vector<ClientTrafficDelta> CollectClientTraffic();

  // Takes back what could not be stored. The next CollectClientTraffic returns it again.
  void RequeueClientTraffic(const std::vector<ClientTrafficDelta>& deltas);

  // Returns the emails of the clients that were active during this time.
  std::vector<std::string> GetActiveClients(std::chrono::seconds window);

 private:
  struct Running {
    std::unique_ptr<tuic::Server> Server;
    std::string Structure;  // fingerprints of the instance
    std::string Users;
  };
  using RunningServers = std::map<std::int64_t, Running>;  // by inbound id

  Result<void> ensure(const Instance& instance);
  void update(Running& running, const Instance& instance);
  Result<std::unique_ptr<Server>> start(const Instance& instance);
  void stop(RunningServers::iterator server);

  RelayGates& gates_;
  const std::string relayPassword_;
  std::mutex mutex_;
  RunningServers servers_;
  std::map<std::int64_t, std::string> failures_;  // the last that was logged, by inbound id
  UncollectedTraffic uncollected_;
};

}  // namespace servers::tuic
