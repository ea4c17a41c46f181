// What the users of a QUIC connection choose for it, and how they learn of its end.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

namespace net::quic {

enum class Congestion { NewReno, Bbr };

enum class Direction { OneWay, TwoWay };

// What a peer that has logged in may make a connection hold, such as unread bytes: some 60 MB or 10 MB at
// worst. A small one is slower at receiving.
enum class Memory { Small, Large };

struct Terms {
  std::vector<std::string> Protocols;  // ALPN, the preferred first: 1 to 8 names of 1 to 31 bytes
  quic::Congestion Congestion = Congestion::NewReno;
  std::chrono::milliseconds HandshakeTimeout = std::chrono::seconds(10);
  std::chrono::milliseconds IdleTimeout = std::chrono::seconds(15);  // the peer's holds if it is shorter
  std::chrono::milliseconds KeepAlive{};  // the silence after which a ping is sent; 0 for never

  // How many streams of each direction the peer may have open. Many clients fail instead of waiting for more.
  std::size_t Streams = 4096;
};

struct Ending {
  enum class Cause {
    Us,  // closed by this side's application
    Peer,  // closed by the peer's application
    Timeout,
    Fault,  // a failed handshake, a violation of the protocol or its limits, or a stateless reset
  };

  Cause By = Cause::Us;
  std::uint64_t Code = 0;  // the application's; of a fault, QUIC's transport error
  std::string Reason;  // any bytes that the peer chose, so quote it in a log
};

}  // namespace net::quic
