// A QUIC connection to a server, on a UDP socket of its own. It accepts any certificate.
#pragma once

#include "net/io/loop.h"
#include "net/quic/connection.h"

namespace net::quic {

class Dialer;

// What a client remembers of a server to resume with it.
struct Ticket {
  std::string Session;
  std::string Parameters;
};

struct ClientOptions {
  Endpoint Server;
  Endpoint Local;  // as for UdpSocket::Open
  quic::Terms Terms;

  // With it, streams and datagrams can be sent before the handshake is complete. If the server refuses early
  // data, those streams fail.
  std::optional<quic::Ticket> Ticket;

  // What other implementations do, and a server must bear.
  std::size_t HelloPadding = 0;  // extra bytes in the ClientHello, as a post-quantum key share takes them
  std::size_t IdSize = 8;  // of this side's connection ids, up to 20; may be 0
  std::size_t LargestDatagramFrame = 65535;  // 0 refuses datagrams
};

class Client final : public Connection {
 public:
  // Returns at once. The handshake is complete when Protocol is not empty.
  static Result<std::unique_ptr<Client>> Connect(Loop& loop, const ClientOptions& options);

  ~Client() override;

  // Moves to a new socket. Fails until the server has confirmed the handshake.
  Result<void> Migrate(const Endpoint& local);

  // Absent until the server has sent one, about a second after the handshake, and after the end.
  std::optional<quic::Ticket> Ticket() const;

  bool EarlyDataAccepted() const;

 private:
  Client(std::shared_ptr<Transport> transport, std::unique_ptr<Dialer> dialer);

  const std::unique_ptr<Dialer> dialer_;
};

}  // namespace net::quic
