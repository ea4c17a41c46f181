// The key with which a device connects to WARP over MASQUE.
#pragma once

#include <string>

#include "base/result.h"

namespace outbounds {

struct MasqueKey {
  std::string PrivatePem;  // PKCS#8
  std::string PublicKey;  // DER in base64

  static Result<MasqueKey> Generate();
};

}  // namespace outbounds
