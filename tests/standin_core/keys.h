// The core's key generators.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace standin {

// What `xray x25519`, `mldsa65`, `mlkem768`, `vlessenc`, `uuid` and `tls ech` print; absent for others.
std::optional<std::string> GenerateKeys(const std::vector<std::string>& arguments);

}  // namespace standin
