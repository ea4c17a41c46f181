// What the engine reads of an IP packet.
#pragma once

#include <optional>

#include "net/wireguard/bytes.h"

namespace net::wireguard {

// All members are parts of the bytes that were read.
struct IpPacket {
  Bytes Whole;  // cut to the length that its header states
  Bytes Source;
  Bytes Destination;
};

// Returns nullopt unless the bytes begin with a complete IPv4 or IPv6 packet.
inline std::optional<IpPacket> ReadIpPacket(Bytes bytes) {
  constexpr std::size_t ipv4Header = 20;
  constexpr std::size_t ipv6Header = 40;
  if (bytes.size() < ipv4Header) return std::nullopt;
  const int version = bytes[0] >> 4;
  if (version == 4) {
    const std::size_t size = bytes[2] << 8 | bytes[3];
    if (size < ipv4Header || size > bytes.size()) return std::nullopt;
    return IpPacket{bytes.first(size), bytes.subspan(12, 4), bytes.subspan(16, 4)};
  }
  const std::size_t size = ipv6Header + (bytes[4] << 8 | bytes[5]);
  if (version != 6 || size > bytes.size()) return std::nullopt;
  return IpPacket{bytes.first(size), bytes.subspan(8, 16), bytes.subspan(24, 16)};
}

}  // namespace net::wireguard
