/*
 * Draws random addresses from a CIDR block by keeping its network bits and filling the host bits
 * with random ones. Blocks of one or two addresses are answered directly; for larger ones, a set
 * of taken addresses keeps the results distinct.
 */
#include "subscription/collect/cidr.h"

#include <unordered_set>

#include "base/random.h"
#include "base/text/text.h"
#include "net/address_guard.h"

namespace subscription {
namespace {

constexpr std::int64_t mostAddresses = 100;
constexpr std::size_t drawsPerAddress = 100;

// Returns the block's address with its host bits taken from `fill`, which is as long as an address.
std::string withHostBits(const net::Prefix& block, const std::string& fill) {
  std::string bytes = block.Network.Bytes;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    // The mask covers the host bits of this byte. For a /20, bytes 0 and 1 get 0x00, byte 2 gets
    // 0xff >> 4 = 0x0f, and byte 3 gets 0xff.
    const int mask = 0xff >> std::clamp(block.Bits - static_cast<int>(8 * i), 0, 8);
    bytes[i] = static_cast<char>((bytes[i] & ~mask) | (fill[i] & mask));
  }
  return bytes;
}

}  // namespace

std::vector<std::string> RandomIPsFromCIDR(std::string_view text, std::int64_t count) {
  if (!text.contains('/')) return {};
  std::string cleaned = Trim(text);
  std::erase_if(cleaned, [](char c) { return c == '[' || c == ']'; });
  const auto block = net::Prefix::Parse(cleaned);
  if (!block) return {};

  const std::size_t size = block->Network.Bytes.size();
  const int hostBits = static_cast<int>(8 * size) - block->Bits;
  const std::string first = block->First().Bytes;
  const std::string last = withHostBits(*block, std::string(size, '\xff'));
  if (hostBits == 0 || (hostBits == 1 && count < 2)) return {net::Address{first}.Text()};
  if (hostBits == 1) return {net::Address{first}.Text(), net::Address{last}.Text()};

  // Marking the reserved addresses as taken makes a draw of them count as a repeat.
  std::unordered_set<std::string> taken{first};
  if (size == 4) taken.insert(last);
  // The cap keeps the shift in range for IPv6, where a /64 has 64 host bits. An IPv4 /30 has 4 - 2
  // = 2 usable addresses.
  const std::size_t usable = (std::size_t{1} << std::min(hostBits, 16)) - taken.size();
  const std::size_t wanted = std::min<std::size_t>(std::clamp<std::int64_t>(count, 1, mostAddresses), usable);
  std::vector<std::string> addresses;
  // The limit ends the loop even if draws keep repeating: two wanted addresses allow 200 draws.
  for (std::size_t draws = 0; addresses.size() < wanted && draws < wanted * drawsPerAddress; ++draws)
    if (const auto [bytes, isNew] = taken.insert(withHostBits(*block, RandomBytes(size))); isNew)
      addresses.push_back(net::Address{*bytes}.Text());
  return addresses;
}

}  // namespace subscription
