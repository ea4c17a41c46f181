// The SOCKS5 server through which the core sends connections and datagrams into the panel's own AmneziaWG
// tunnels. It belongs to the thread of its loop.
#pragma once

#include "net/io/tcp_listener.h"
#include "servers/amneziawg/egress_visit.h"

namespace servers::amneziawg {

class EgressServer {
 public:
  static constexpr std::uint16_t UsualPort = 64900;

  // Listens on the usual port of loopback, or on a free one between 40000 and 62788 if that is taken. The
  // exits must outlive it.
  static Result<std::unique_ptr<EgressServer>> Open(net::Loop& loop, const std::string& password,
                                                    const Exits& exits);

  std::uint16_t Port() const { return listener_->Local().Port; }

 private:
  using Visits = std::list<std::unique_ptr<EgressVisit>>;

  EgressServer(net::Loop& loop, const std::string& password, const Exits& exits)
      : sources_{loop, password, exits} {}
  Result<void> listen(std::uint16_t port);
  void accept(std::unique_ptr<net::TcpSocket> core);

  EgressSources sources_;
  Visits visits_;
  std::unique_ptr<net::TcpListener> listener_;
};

}  // namespace servers::amneziawg
