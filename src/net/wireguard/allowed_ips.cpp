#include "net/wireguard/allowed_ips.h"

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
  const Buffer bytes = BytesOf(network);
  const std::size_t whole = bits / 8;
  Copy(address.first(whole), bytes);
  if (bits % 8) bytes[whole] = address[whole] & 0xff00 >> bits % 8;
  return network;
}

}  // namespace net::wireguard
