// A QUIC connection: streams and unreliable datagrams in both directions. It belongs to its loop's thread,
// and no call blocks. What arrives waits, within bounds, until it is asked for:
//
//   connection->OnChange([&] {
//     while (auto stream = connection->AcceptStream()) serve(std::move(stream));
//     while (const auto datagram = connection->ReceiveDatagram()) forward(*datagram);
//     if (connection->Ended()) connection.reset();
//   });
//
// Destroying it closes it with the code 0. It may outlive its server, and has ended then.
#pragma once

#include "net/io/endpoint.h"
#include "net/quic/stream.h"

namespace net::quic {

class Transport;

inline constexpr ErrorKind DatagramTooLarge;
inline constexpr ErrorKind DatagramQueueFull;

class Connection {
 public:
  explicit Connection(std::shared_ptr<Transport> transport);
  Connection(const Connection&) = delete;
  virtual ~Connection();

  // Sets the callback for when the handshake is complete, a stream or a datagram has arrived, OpenStream can
  // succeed again, or the connection has ended. It also runs once for what happened before it was set. It is
  // called from the loop, never from inside a call, and it may destroy the connection and its server.
  void OnChange(std::function<void()> changed);

  // Says that the peer has logged in. Until then a server's connection counts as a stranger (see
  // StrangerLimits), and has the smallest windows and memory. Idempotent.
  void Trust(Memory memory = Memory::Large);

  // Returns the next stream that the peer has opened, or null.
  std::unique_ptr<Stream> AcceptStream();

  // Returns null while the peer allows no more streams, and after the end. The peer learns of the stream with
  // its first byte or its end.
  std::unique_ptr<Stream> OpenStream(Direction direction);

  // Returns the oldest datagram that is waiting. Those that find the queue full are dropped.
  std::optional<std::string> ReceiveDatagram();

  // Queues a datagram. Fails with DatagramTooLarge, with DatagramQueueFull, and after the end.
  Result<void> SendDatagram(std::string_view datagram);

  // The most bytes that SendDatagram takes now, or 0 if the peer takes no datagrams. Unless the peer sets a
  // lower limit it is at least 1,156. It grows as the path is probed, and falls back when the peer moves.
  std::size_t LargestDatagram() const;

  // The keying material exporter of TLS (RFC 8446, 7.5). Label and context may hold any bytes. Fails before
  // the handshake is complete and after the end.
  Result<std::string> ExportKey(std::string_view label, std::string_view context, std::size_t size) const;

  // The ALPN name that was agreed on; empty until the handshake is complete.
  const std::string& Protocol() const;

  // The peer's present address, or its last after the end.
  Endpoint Remote() const;

  // Ends the connection at once: its streams fail, and bytes that the peer doesn't have yet are lost. The
  // code must be below 2^62; of the reason the first 256 bytes are sent. Does nothing after the end.
  void Close(std::uint64_t code, std::string_view reason);

  // Like Close, for a server whose clients may go on using a connection that was closed, as mihomo does. They
  // get a stateless reset, as if the server had lost the connection; only those that can't read one, since
  // they have no connection ids, learn code and reason.
  void Drop(std::uint64_t code, std::string_view reason);

  // Absent while the connection lives.
  const std::optional<Ending>& Ended() const;

 protected:
  const std::shared_ptr<Transport> transport_;
};

}  // namespace net::quic
