// The datagrams of all clients of one inbound: from the tunnel through the relay to their targets, and the
// replies back. It belongs to the thread of the server's loop.
#pragma once

#include "servers/amneziawg/flow_limits.h"
#include "servers/amneziawg/log.h"
#include "servers/amneziawg/meter.h"
#include "servers/amneziawg/tunnel.h"
#include "servers/relay/association.h"

namespace servers::amneziawg {

class UdpRelay {
 public:
  struct Sources {
    net::Loop& Loop;
    const servers::Relay& Relay;
    Tunnel::Stack& Stack;
    FlowLimits& Limits;
    amneziawg::Meter& Meter;
    TrafficLog& Log;
  };
  explicit UdpRelay(const Sources& sources);

  // Carries a datagram to `path.Local`, where the client has sent it to. All that the client sends from one
  // port has the same source for the targets.
  void Carry(const std::shared_ptr<Client>& client, const net::Path& path, std::string_view datagram);

  // Forgets the ports of addresses that belong to another client now, or to none.
  void CloseLostIn(const Clients& next);

 private:
  struct Association {
    std::shared_ptr<Client> Owner;
    net::Moment LastReply;
    std::unique_ptr<FlowLimits::Place> Place;
    std::unique_ptr<RelayAssociation> Relay;
  };

  Association& open(const std::shared_ptr<Client>& client, const net::Endpoint& port);
  void reply(const net::Endpoint& port, Association& association, const Address& source,
             std::string_view payload);
  void closeIdle();

  const Sources sources_;
  std::unordered_map<net::Endpoint, Association> associations_;  // by the client's port
  net::Timer timer_;
};

}  // namespace servers::amneziawg
