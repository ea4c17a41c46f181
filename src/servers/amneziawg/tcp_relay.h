// The TCP connections of all clients of one inbound, carried into the core. It belongs to the thread of the
// server's loop.
#pragma once

#include <list>

#include "servers/amneziawg/log.h"
#include "servers/amneziawg/meter.h"
#include "servers/relay/relayed_stream.h"

namespace servers::amneziawg {

class TcpRelay {
 public:
  static constexpr std::size_t MostConnections = 4096;  // of one client

  // The arguments must outlive it.
  TcpRelay(net::Loop& loop, const Relay& relay, amneziawg::Meter& meter, TrafficLog& log)
      : loop_(loop), relay_(relay), meter_(meter), log_(log) {}

  // Carries the stream to `path.Local`, where the client has connected to. Beyond MostConnections the stream
  // is reset.
  void Carry(const std::shared_ptr<Client>& client, const net::Path& path,
             std::unique_ptr<net::Stream> stream);

  // Returns the addresses in use that belong to another client now, or to none.
  std::vector<net::Ip> AddressesLostIn(const Clients& next) const;

 private:
  struct Connection {
    std::shared_ptr<Client> Owner;
    net::Ip Address;
    std::unique_ptr<RelayedStream> Stream;
  };
  using Connections = std::list<Connection>;

  void close(Connections::iterator connection);

  net::Loop& loop_;
  const Relay& relay_;
  amneziawg::Meter& meter_;
  TrafficLog& log_;
  Connections connections_;
};

}  // namespace servers::amneziawg
