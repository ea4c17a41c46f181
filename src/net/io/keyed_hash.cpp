/*
 * Hashes 16 bytes at a time by multiplying keyed words and folding the 128-bit products.
 */
#include "net/io/keyed_hash.h"

#include <array>
#include <cstring>

#include "base/random.h"

namespace net {
namespace {

using Key = std::array<std::uint64_t, 3>;

Key randomKey() {
  Key key;
  std::memcpy(key.data(), RandomBytes(sizeof key).data(), sizeof key);
  return key;
}

// Multiplies and folds the upper half of the product into the lower.
std::uint64_t mix(std::uint64_t a, std::uint64_t b) {
  const __uint128_t product = static_cast<__uint128_t>(a) * b;
  return static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
}

}  // namespace

std::size_t KeyedHash::operator()(std::string_view bytes) const {
  // Drawn at the first use, once even if several threads come together, and then kept so that
  // equal bytes hash alike.
  static const Key key = randomKey();
  std::uint64_t state = key[0];
  for (std::size_t at = 0; at < bytes.size(); at += 16) {
    // Zeros fill up a short last block: of 20 bytes, the second round copies 4.
    std::uint64_t words[2]{};
    bytes.copy(reinterpret_cast<char*>(words), sizeof words, at);
    state = mix(words[0] ^ key[1], words[1] ^ state);
  }
  // The length tells apart inputs that differ only in trailing zeros.
  return mix(state ^ bytes.size(), key[2]);
}

}  // namespace net
