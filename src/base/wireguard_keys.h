// Keys of WireGuard peers. A key is written as 64 hex digits or in base64 of either alphabet.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

struct WireguardKeypair {
  std::string PrivateKey;  // both in standard base64
  std::string PublicKey;
};
WireguardKeypair GenerateWireguardKeypair();

Result<std::string> PublicKeyFromPrivate(std::string_view key);  // in standard base64
Result<std::string> KeyToHex(std::string_view key);  // "" stays ""
