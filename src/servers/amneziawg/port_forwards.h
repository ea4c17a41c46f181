// Ports of the host that lead to clients of one inbound: whoever connects there, over TCP or UDP, reaches the
// same port of the client's device. It belongs to the thread of the server's loop.
//
// What comes from outside has limits of its own, so that strangers can't use up the client's.
#pragma once

#include "net/io/tcp_listener.h"
#include "net/io/udp_socket.h"
#include "servers/amneziawg/flow_limits.h"
#include "servers/amneziawg/log.h"
#include "servers/amneziawg/meter.h"
#include "servers/amneziawg/tunnel.h"
#include "servers/relay/two_way_copy.h"

namespace servers::amneziawg {

// A client with forwarded ports.
struct ForwardTarget {
  std::shared_ptr<amneziawg::Client> Client;
  net::Ip Address;
  std::vector<std::int64_t> Ports;
};

class PortForwards {
 public:
  struct Sources {
    net::Loop& Loop;
    std::int64_t InboundId;
    Tunnel::Stack& Stack;
    amneziawg::Meter& Meter;
    TrafficLog& Log;
  };
  explicit PortForwards(const Sources& sources);
  ~PortForwards();

  // Opens and closes ports until exactly these are forwarded. TCP connections go on when their port closes.
  // Returns whether all are open; otherwise another call tries the rest again.
  bool Forward(const std::vector<ForwardTarget>& targets);

 private:
  class Port;
  using Ports =
      std::map<std::pair<std::string, std::int64_t>, std::unique_ptr<Port>>;  // by public key and port
  struct Connection {
    std::shared_ptr<Client> Owner;
    std::unique_ptr<FlowLimits::Place> Place;
    std::unique_ptr<TwoWayCopy> Copy;
  };
  using Connections = std::list<Connection>;

  void connect(const Port& port, std::unique_ptr<net::Stream> outside);

  const Sources sources_;
  FlowLimits datagramLimits_{FlowLimits::ForDatagrams};
  FlowLimits connectionLimits_;
  Connections connections_;
  Ports ports_;
};

}  // namespace servers::amneziawg
