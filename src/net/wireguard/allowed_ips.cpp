#include "net/wireguard/allowed_ips.h"

#include <cstring>

namespace net::wireguard {

bool AllowedIps::Add(const Prefix& prefix, std::size_t owner) {
  const Bytes address = AsBytes(prefix.Network.Bytes);
  std::vector<Level>& levels = address.size() == 4 ? ipv4_ : ipv6_;
  auto level = std::ranges::lower_bound(levels, prefix.Bits, std::greater(), &Level::Bits);
  if (level == levels.end() || level->Bits != prefix.Bits)
    level = levels.insert(level, {.Bits = prefix.Bits});
  return level->Owners.try_emplace(networkOf(address, prefix.Bits), owner).second;
}

std::optional<std::size_t> AllowedIps::Find(Bytes address) const {
  for (const Level& level : address.size() == 4 ? ipv4_ : ipv6_) {
    const auto found = level.Owners.find(networkOf(address, level.Bits));
    if (found != level.Owners.end()) return found->second;
  }
  return std::nullopt;
}

std::size_t AllowedIps::HashOfNetwork::operator()(const Network& network) const noexcept {
  return std::hash<std::string_view>()(AsText(BytesOf(network)));
}

AllowedIps::Network AllowedIps::networkOf(Bytes address, int bits) {
  Network network = {};
  // In registers: bytes that are written one by one take long to be read together.
  if (address.size() == 4) std::memcpy(&network[0], address.data(), 4);
  else std::memcpy(&network, address.data(), sizeof network);
  for (std::uint64_t& half : network) {
    const std::uint64_t mask = bits > 0 ? ~std::uint64_t{0} << (64 - std::min(bits, 64)) : 0;
    half &= std::endian::native == std::endian::little ? std::byteswap(mask) : mask;
    bits -= 64;
  }
  return network;
}

}  // namespace net::wireguard
