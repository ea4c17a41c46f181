// Encrypts a subscription's URL as a "happ://crypt5/" link, which only the app Happ can read.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace subscription {

inline constexpr ErrorKind HappSourceTooLong;

// The app's public key.
struct HappKey {
  std::string Pem;  // RSA, 4096 bits
  std::string Sha256;  // of its DER encoding, in hex
};

// Returns a different link each time. Fails with HappSourceTooLong above 8192 bytes; also fails if the source
// is no HTTP(S) URL or holds credentials, or if the key doesn't match its digest. No error quotes the source.
Result<std::string> EncryptHappLink(std::string_view source, const HappKey& key);

}  // namespace subscription
