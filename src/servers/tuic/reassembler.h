// Puts the fragments of datagrams together. What a client can make it hold is bounded in number, size and
// time; where there are too many partial datagrams, the oldest makes room.
#pragma once

#include <map>

#include "net/io/loop.h"
#include "servers/tuic/wire.h"

namespace servers::tuic {

// Whether the numbers of a packet make sense, and the address stands where it belongs.
bool IsValid(const Packet& packet);

class Reassembler {
 public:
  // No datagram is larger than `largestPacket`.
  explicit Reassembler(std::size_t largestPacket) : largestPacket_(largestPacket) {}

  struct Datagram {
    Address Target;
    std::string_view Data;  // valid until the next call, and no longer than the packet's
  };

  // Returns the datagram that a valid packet completes.
  std::optional<Datagram> Feed(const Packet& packet, net::Moment now);

  // Drops the fragments of this association.
  void Forget(std::uint16_t assocID);

 private:
  struct Partial {
    std::vector<std::optional<std::string>> Fragments;
    std::size_t Received = 0;
    std::size_t Size = 0;
    Address Target;
    net::Moment UpdatedAt;
  };
  using Key = std::pair<std::uint16_t, std::uint16_t>;  // association and packet

  void dropOldest();

  const std::size_t largestPacket_;
  std::map<Key, Partial> partials_;
  std::string joined_;
};

}  // namespace servers::tuic
