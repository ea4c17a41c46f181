// The address and port that a client connects from.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

struct sockaddr_storage;

namespace core {

struct Peer {
  std::string Address;  // 4 or 16 bytes; a mapped IPv4 address has 4, and an unknown one none
  std::uint16_t Port = 0;

  auto operator<=>(const Peer&) const = default;
};

// Returns the bytes of "198.51.100.7", "2001:db8::7" or "[2001:db8::7]", also with a zone, or "" for anything
// else.
std::string ReadAddress(std::string_view text);

// Returns an empty peer for a Unix socket.
Peer PeerAt(const sockaddr_storage& address);

}  // namespace core
