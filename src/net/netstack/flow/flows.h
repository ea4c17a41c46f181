// What a stack hands to its users: TCP streams and UDP flows, the ways in which they fail, and their limits.
#pragma once

#include <chrono>

#include "net/io/endpoint.h"
#include "net/io/stream.h"

namespace net::netstack {

// The peer has refused the connection, or reported that its address or port is unreachable.
inline constexpr ErrorKind Refused;

// The peer has reset an established connection.
inline constexpr ErrorKind Reset;

inline constexpr ErrorKind TimedOut;

// The stack was destroyed, or Stack::EndFlowsOf was called for the peer.
inline constexpr ErrorKind Closed;

// The bytes that arrived before a reset or a timeout can still be read; after Closed they are gone.
class TcpStream : public Stream {
 public:
  // Whether the handshake has been completed. OnChange reports it, and Write takes nothing before.
  virtual bool IsConnected() const = 0;
};

// Datagrams between a port of the stack's own address and one remote endpoint. It may outlive its stack.
class UdpFlow {
 public:
  // Each may destroy the flow or the stack.
  struct Hooks {
    // Called from inside Stack::Input. The bytes are valid during the call.
    std::function<void(std::string_view datagram)> Received;

    // Called once, from the loop, when the flow has failed. Nothing is received afterwards.
    std::function<void(const Error& error)> Ended = [](const Error&) {};
  };

  virtual ~UdpFlow() = default;

  // Fails if the datagram is too large for IP or the flow has ended.
  virtual Result<void> Send(std::string_view datagram) = 0;
};

// What flows use, or may use at most.
struct Usage {
  std::size_t Flows = 0;  // TCP connections in any state, and UdpFlows
  std::size_t Handshakes = 0;  // incoming connections that are not established yet
  std::size_t BufferedBytes = 0;  // memory for what is unread, unsent or unacknowledged

  bool operator==(const Usage&) const = default;
};

// How long a TCP connection waits for its peer.
struct Timeouts {
  // For an incoming handshake to complete.
  std::chrono::milliseconds Handshake{10'000};

  // For the peer to acknowledge more bytes or to close its direction, once the stream has been destroyed.
  std::chrono::milliseconds Linger{60'000};

  // How long a peer may hold back an acknowledgement. The first retransmission and the first probe of a
  // closed window wait for that long and a round trip, and each further one twice as long. A connection gives
  // up on a silent peer after about 5 minutes; only tests shorten the time.
  std::chrono::milliseconds Acknowledgement{200};
};

}  // namespace net::netstack
