// The part of ICMP and ICMPv6 that the end of a tunnel needs: echoes, and errors about its own packets.
#pragma once

#include "net/netstack/ip/outbox.h"

namespace net::netstack {

// An error message about a TCP or UDP packet that this stack has sent.
struct IcmpError {
  enum class Kind { PortUnreachable, Unreachable, TooBig };

  Kind What;
  netstack::Protocol Protocol;
  net::Path Path;
  std::uint32_t Sequence = 0;  // for TCP
  std::size_t Mtu = 0;  // for TooBig
};

// Replies to an echo request. For an error message, returns the error; for anything else, nullopt.
std::optional<IcmpError> HandleIcmp(Outbox& outbox, const Packet& packet);

// Tells the sender of a datagram that nothing listens on its port. It does nothing for a reassembled packet.
void SendPortUnreachable(Outbox& outbox, const Packet& packet);

}  // namespace net::netstack
