// Finds the owner of an IP address by the longest matching prefix. A lookup costs one hash lookup for each
// prefix length in use, however many prefixes there are, and allocates nothing.
#pragma once

#include <optional>
#include <vector>

#include "base/flat_map.h"
#include "net/address_guard.h"
#include "net/wireguard/bytes.h"

namespace net::wireguard {

class AllowedIps {
 public:
  // Host bits of the prefix are ignored. Returns false, and changes nothing, if the prefix has an owner.
  bool Add(const Prefix& prefix, std::size_t owner);

  // `address` has 4 or 16 bytes. An IPv4 address that is written as IPv6 matches only IPv6 prefixes.
  std::optional<std::size_t> Find(Bytes address) const;

 private:
  using Network = std::array<std::uint64_t, 2>;

  struct HashOfNetwork {
    std::size_t operator()(const Network& network) const noexcept;
  };

  struct Level {
    int Bits = 0;
    FlatMap<Network, std::size_t, HashOfNetwork> Owners;
  };

  static Network networkOf(Bytes address, int bits);

  std::vector<Level> ipv4_;  // the longest prefixes first
  std::vector<Level> ipv6_;  // the longest prefixes first
};

}  // namespace net::wireguard
