// What the flows of a stack may use, and how long they wait. Stack::Options holds these settings.
#pragma once

#include <chrono>
#include <cstddef>

namespace net::netstack {

// What flows use, or the most that they may use.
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
  // closed window wait for that long and a round trip, and each further one twice as long: retransmissions up
  // to 16 times, and probes up to a minute. A connection gives up on a silent peer after 5 minutes. Only
  // tests shorten the time.
  std::chrono::milliseconds Acknowledgement{200};
};

}  // namespace net::netstack
