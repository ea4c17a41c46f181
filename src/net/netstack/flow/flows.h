// What the user of a Stack holds: a TcpStream for each TCP connection, and a UdpFlow for each port that he
// has opened to exchange datagrams with one remote endpoint. Both are flows. The stack makes them; see
// net/netstack/stack.h.
//
// A flow fails with an error of one of these kinds:
//
//   if (const auto failure = stream->Failure(); failure && failure->Is(Refused)) ...
#pragma once

#include <chrono>

#include "net/io/endpoint.h"
#include "net/io/last_call.h"
#include "net/io/stream.h"

namespace net::netstack {

// The peer has refused the connection, or reported that its address or port is unreachable.
inline constexpr ErrorKind Refused;

// The peer has reset an established connection.
inline constexpr ErrorKind Reset;

// The peer was silent for too long.
inline constexpr ErrorKind TimedOut;

// The stack was destroyed, or Stack::EndFlowsOf was called for the peer.
inline constexpr ErrorKind Closed;

// The bytes that arrived before a reset or a timeout can still be read; after Closed they are gone.
class TcpStream : public Stream {
 public:
  // Whether the handshake has been completed. OnChange reports it, and Write takes nothing before.
  virtual bool IsConnected() const = 0;
};

// Exchanges datagrams with one remote endpoint. It may outlive its stack.
class UdpFlow {
 public:
  struct Hooks {
    // Called from inside Stack::Input. It may destroy the flow or the stack. The bytes are valid during the
    // call.
    std::function<void(std::string_view datagram)> Received;

    // The flow has failed. Nothing is received afterwards.
    LastCall<Error> Ended = [](const Error&) {};
  };

  virtual ~UdpFlow() = default;

  // Fails if the datagram is too large for IP or the flow has ended.
  virtual Result<void> Send(std::string_view datagram) = 0;
};

}  // namespace net::netstack
