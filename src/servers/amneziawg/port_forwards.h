// Ports of the host that lead to clients of one inbound: whoever connects there, over TCP or UDP, reaches the
// same port of the client's device. It belongs to the thread of the server's loop.
#pragma once

#include "net/io/tcp_listener.h"
#include "net/io/udp_socket.h"
#include "servers/amneziawg/clients.h"
#include "servers/amneziawg/log.h"
#include "servers/amneziawg/tunnel.h"
#include "servers/amneziawg/udp_limits.h"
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
    UdpLimits& Limits;
    TrafficLog& Log;
  };
  explicit PortForwards(const Sources& sources);
  ~PortForwards();

  // Opens and closes ports until exactly these are forwarded. TCP connections go on when their port closes.
  // Returns whether all are open; otherwise another call tries the rest again.
  bool Forward(const std::vector<ForwardTarget>& targets);

 private:
  class Port;
  using Ports = std::map<std::pair<std::string, std::int64_t>, std::unique_ptr<Port>>;  // by email and port
  using Connections = std::list<std::unique_ptr<TwoWayCopy>>;

  void connect(const Port& port, std::unique_ptr<net::Stream> outside);

  const Sources sources_;
  Connections connections_;
  Ports ports_;
};

}  // namespace servers::amneziawg
