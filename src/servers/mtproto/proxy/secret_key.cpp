// HMAC() hashes the key's two blocks anew for each message, and takes twice as long. Only these functions let
// one begin after them.
#define OPENSSL_SUPPRESS_DEPRECATED
#include "servers/mtproto/proxy/secret_key.h"

#include <algorithm>
#include <cassert>

#include <openssl/sha.h>

#include "base/c_library.h"

namespace servers::mtproto {
namespace {

constexpr std::uint64_t bitsPerBlock = 8 * SHA256_CBLOCK;

std::array<std::uint32_t, 8> hashBlock(std::string_view key, char padding) {
  std::array<char, SHA256_CBLOCK> block;
  block.fill(padding);
  for (std::size_t i = 0; i < key.size(); ++i) block[i] = static_cast<char>(block[i] ^ key[i]);
  SHA256_CTX hash;
  SHA256_Init(&hash);
  SHA256_Update(&hash, block.data(), block.size());
  return std::to_array(hash.h);
}

SHA256_CTX resume(const std::array<std::uint32_t, 8>& state) {
  SHA256_CTX hash;
  SHA256_Init(&hash);
  std::ranges::copy(state, hash.h);
  hash.Nl = bitsPerBlock;
  return hash;
}

}  // namespace

SecretKey::SecretKey(std::string_view bytes)
    : bytes_(bytes), inner_(hashBlock(bytes, 0x36)), outer_(hashBlock(bytes, 0x5c)) {
  assert(bytes.size() == Size);
}

std::string SecretKey::Sign(std::string_view first, std::string_view second) const {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  unsigned char* const place = BytesOf(digest);
  SHA256_CTX hash = resume(inner_);
  SHA256_Update(&hash, first.data(), first.size());
  SHA256_Update(&hash, second.data(), second.size());
  SHA256_Final(place, &hash);
  hash = resume(outer_);
  SHA256_Update(&hash, digest.data(), digest.size());
  SHA256_Final(place, &hash);
  return digest;
}

}  // namespace servers::mtproto
