// A QUIC server on one UDP socket. It belongs to its loop's thread.
//
//   const quic::ServerOptions options{.Local = local, .Keys = keys, .Terms = {.Protocols = {"h3"}}};
//   auto server = TRY(quic::Server::Open(loop, options, [&](auto connection) { ... }));
//
// Destroying it closes all its connections with the code 0.
#pragma once

#include "net/certificates.h"
#include "net/io/loop.h"
#include "net/quic/connection.h"
#include "net/quic/strangers.h"

namespace net::quic {

class Listener;

struct ServerOptions {
  Endpoint Local;  // as for UdpSocket::Open
  KeyPair Keys;  // the certificate may be followed by its chain
  quic::Terms Terms;
  bool EarlyData = false;  // whether a returning client may send with its first packet (0-RTT)
  StrangerLimits Strangers;
};

class Server {
 public:
  // Gets each connection when its handshake is complete, so early data can't be a replay. It should close a
  // connection that it does not come to trust in time. It may destroy the server.
  using Accepted = std::function<void(std::unique_ptr<Connection>)>;

  // Fails if the keys or the ALPN names are unusable. Needs no loop.
  static Result<void> Check(const ServerOptions& options);

  // Fails like Check, or if the socket can't be opened.
  static Result<std::unique_ptr<Server>> Open(Loop& loop, const ServerOptions& options, Accepted accepted);

  ~Server();

  Endpoint Local() const;

  // For connections that begin from now on.
  void SetCongestion(Congestion congestion);

  // Takes the keys of these options for connections that begin from now on. Those that are open go on. Fails
  // like Check, and then changes nothing.
  Result<void> SetKeys(const ServerOptions& options);

 private:
  explicit Server(std::unique_ptr<Listener> listener);

  const std::unique_ptr<Listener> listener_;
};

}  // namespace net::quic
