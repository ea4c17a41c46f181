// The AmneziaWG server of one inbound, in user space. It runs on a thread of its own, and all that its
// clients send into the tunnel enters the core through the inbound's relay.
//
//   auto server = TRY(amneziawg::Server::Start(options, instance));
//   TRY(server->Update(changedInstance));
//
// Calls must not overlap; each may wait a moment for the server's thread.
#pragma once

#include "servers/amneziawg/diagnostics.h"
#include "servers/amneziawg/instance.h"
#include "servers/amneziawg/whereabouts.h"
#include "servers/client_ips.h"
#include "servers/relay/dial.h"
#include "servers/traffic.h"

namespace servers::amneziawg {

class Server {
 public:
  struct Options {
    servers::Relay Relay;
    net::Ip Listen;  // "::" is every address
    bool LogsHandshakes = false;
  };

  // Fails if the port is taken or a setting can't be used. Clients that can't be used are left out with a
  // warning.
  static Result<std::unique_ptr<Server>> Start(const Options& options, const Instance& instance);

  // Ends all flows, and tells the clients by resets.
  ~Server();

  // Applies everything but the MTU and the server's own addresses. Clients that stay as they are notice
  // nothing; the flows of those that are gone end. If only the new port can't be bound it fails, but applies
  // the rest and stays on the former port. After any other failure all is as it was.
  Result<void> Update(const Instance& instance);

  // Returns what each client has moved since the last call, also through forwarded ports.
  std::vector<ClientTrafficDelta> CollectTraffic();

  // Returns the clients that are connected now, for the Greet of the next server.
  std::vector<Whereabout> Connected(UnixMs now) const;

  // Has new sessions made with clients that still use those of an earlier server.
  void Greet(std::span<const Whereabout> clients);

  // Adds where the clients are that are connected now.
  void AddClientIPs(ClientIPs& clients, UnixMs now) const;

  // Returns an entry for each of these peers whose key can be read, in their order.
  Diagnostics Diagnose(std::span<const Peer> peers);

 private:
  struct Parts;

  explicit Server(std::unique_ptr<Parts> parts);
  Result<void> configure(const Instance& instance);

  const std::unique_ptr<Parts> parts_;
};

}  // namespace servers::amneziawg
