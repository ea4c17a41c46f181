// The core's key generators.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace standin {

// Returns the output of the commands `x25519`, `mldsa65`, `mlkem768`, `vlessenc`, `uuid` and `tls ech`, and
// nullopt for any other.
std::optional<std::string> GenerateKeys(const std::vector<std::string>& arguments);

}  // namespace standin
