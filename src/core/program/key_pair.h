// Key pairs of all kinds that the core knows, made by its executable.
#pragma once

#include "core/program/executable.h"

namespace core {

struct KeyPair {
  std::string Secret;  // for the server
  std::string Public;  // for its clients
};

// `kind` is the core's command: "x25519", "mlkem768" or "mldsa65". Without a secret, a new one is drawn.
Result<KeyPair> MakeKeyPair(const Context& context, const Environment& environment, const std::string& kind,
                            const std::string& secret = "");

}  // namespace core
