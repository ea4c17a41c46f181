// One connection of the core to the panel's SOCKS5 server, from its login to its end. See egress.h.
#pragma once

#include "net/io/tcp_socket.h"
#include "net/io/udp_socket.h"
#include "servers/amneziawg/flow_limits.h"
#include "servers/amneziawg/log.h"
#include "servers/amneziawg/tunnel_resolver.h"
#include "servers/relay/socks_server.h"
#include "servers/relay/two_way_copy.h"

namespace servers::amneziawg {

// A tunnel to the outside. Its names are resolved inside it.
struct Exit {
  std::unique_ptr<amneziawg::Tunnel> Tunnel;
  std::unique_ptr<TunnelResolver> Names;  // needs the tunnel
};
using Exits = std::map<std::string, Exit>;  // by the tag of the outbound, which is the user name

struct EgressSources {
  net::Loop& Loop;
  const std::string Password;
  const Exits& Ways;  // may change at any time
  TrafficLog Log;
  FlowLimits Limits{FlowLimits::ForDatagrams};
};

// Carries the datagrams of one UDP association.
class EgressAssociation {
 public:
  static Result<std::unique_ptr<EgressAssociation>> Open(EgressSources& sources, std::string tag);
  EgressAssociation(const EgressAssociation&) = delete;
  ~EgressAssociation();

  // Where the core sends its datagrams.
  net::Endpoint Local() const { return socket_->Local(); }

 private:
  struct Flow {
    std::unique_ptr<FlowLimits::Place> Place;
    std::unique_ptr<net::netstack::UdpFlow> Inside;
  };

  EgressAssociation(EgressSources& sources, std::string tag) : sources_(sources), tag_(std::move(tag)) {}
  void receive(const net::Path& path, std::string_view datagram);
  void resolve(const Exit& exit, const Address& target, std::string payload);
  void deliver(const net::Endpoint& target, std::string_view payload);
  Flow* findOrOpen(const net::Endpoint& target);

  EgressSources& sources_;
  const std::string tag_;
  std::optional<net::Path> core_;  // known from the first datagram
  std::unique_ptr<net::UdpSocket> socket_;
  std::unordered_map<net::Endpoint, Flow> flows_;  // by target
  std::map<std::uint64_t, std::shared_ptr<TunnelResolver::Done>> questions_;
  std::uint64_t asked_ = 0;
};

class EgressVisit {
 public:
  // `ended` should destroy the visit.
  EgressVisit(EgressSources& sources, std::unique_ptr<net::TcpSocket> core, net::LastCall<> ended);
  EgressVisit(const EgressVisit&) = delete;

 private:
  void proceed();
  void perform(const SocksVisit::Request& request);
  void connect(const net::Endpoint& target);
  void checkTunnel();
  void associate();
  void refuse(SocksReply reply);

  EgressSources& sources_;
  net::LastCall<> ended_;
  SocksVisit visit_;
  std::string tag_;
  std::string target_;  // for warnings
  std::unique_ptr<net::Stream> core_;  // until its bytes are copied
  std::shared_ptr<TunnelResolver::Done> question_;
  std::unique_ptr<net::netstack::TcpStream> tunnel_;  // while it connects
  std::unique_ptr<TwoWayCopy> copy_;
  std::unique_ptr<EgressAssociation> association_;
  net::Timer timer_;  // for the login and the request
};

}  // namespace servers::amneziawg
