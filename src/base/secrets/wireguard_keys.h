// Keys of WireGuard peers. A key is written as 64 hex digits or in base64 of either alphabet.
#pragma once

#include <string>
#include <string_view>

#include "base/encoding/encoding.h"

struct WireguardKeypair {
  std::string PrivateKey;
  std::string PublicKey;
};

// REALITY and the encryption of VLESS have such keys, too, and write them in URL-safe base64 without padding.
WireguardKeypair GenerateWireguardKeypair(Base64 form = Base64::Standard);
Result<std::string> PublicKeyFromPrivate(std::string_view key, Base64 form = Base64::Standard);

// Returns "" for an empty key.
Result<std::string> KeyToHex(std::string_view key);

// Returns the key in standard base64, the only form that the kernel's tools take. Returns "" for an empty
// key.
Result<std::string> KeyToBase64(std::string_view key);
