/*
 * Makes X25519 key pairs and converts keys between their written forms. Keys passed in go through
 * keyBytes, which yields the raw 32 bytes that the other functions work on.
 */
#include "base/secrets/wireguard_keys.h"

#include <openssl/evp.h>

#include "base/c_library.h"
#include "base/random.h"

namespace {

constexpr std::size_t keyLength = 32;

Result<std::string> keyBytes(std::string_view key) {
  // Hex can't be confused with base64 here, where 32 bytes take only 43 characters and padding.
  if (key.size() == 2 * keyLength)
    if (auto bytes = HexDecode(key)) return bytes;
  while (key.ends_with('=')) key.remove_suffix(1);
  // A key with neither character reads the same in both alphabets.
  const bool standard = key.find_first_of("+/") != key.npos;
  std::string bytes = TRY(Base64Decode(key, standard ? Base64::Unpadded : Base64::UrlUnpadded));
  if (bytes.size() != keyLength) return Fail("wireguard: key must decode to 32 bytes");
  return bytes;
}

std::string publicKeyOf(const std::string& secret) {
  const Owned<EVP_PKEY, EVP_PKEY_free> key(
      EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, BytesOf(secret), secret.size()));
  std::string open(keyLength, '\0');
  std::size_t length = open.size();
  EVP_PKEY_get_raw_public_key(key.get(), BytesOf(open), &length);
  return open;
}

}  // namespace

WireguardKeypair GenerateWireguardKeypair(Base64 form) {
  std::string secret = RandomBytes(keyLength);
  // X25519 clamping: the lowest three bits and the highest are cleared, and the second highest is
  // set. A last byte of 0xFF becomes 0x7F.
  secret.front() = static_cast<char>(secret.front() & 0xF8);
  secret.back() = static_cast<char>((secret.back() & 0x7F) | 0x40);
  return {Base64Encode(secret, form), Base64Encode(publicKeyOf(secret), form)};
}

Result<std::string> PublicKeyFromPrivate(std::string_view key, Base64 form) {
  if (key.empty()) return Fail("wireguard: empty key");
  return Base64Encode(publicKeyOf(TRY(keyBytes(key))), form);
}

Result<std::string> KeyToHex(std::string_view key) {
  if (key.empty()) return std::string();
  return HexEncode(TRY(keyBytes(key)));
}

Result<std::string> KeyToBase64(std::string_view key) {
  // The detour through hex brings each accepted form to the same bytes.
  return Base64Encode(TRY(HexDecode(TRY(KeyToHex(key)))));
}
