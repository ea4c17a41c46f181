// The tunnels of WireGuard outbounds.
#pragma once

#include "base/json/json.h"

namespace core {

// Returns the tunnels of a WireGuard outbound, each named by its private key and the server's public key. Of
// two devices that open the same tunnel, the server answers only the one that it heard last.
std::vector<std::string> TunnelsOf(const json::object& outbound);

}  // namespace core
