// What outbounds say about how they reach their servers.
#pragma once

#include "base/json/json.h"

namespace core {

// Returns the first of the outbounds or balancers with this tag, or null. The tag "" is nobody's.
const json::value* FindTag(std::span<const json::value> all, std::string_view tag);

// Returns the tags of the outbounds through which this one reaches its server. Mostly it is one or none, but
// the download of XHTTP may take another way.
std::vector<std::string_view> DialersOf(const json::value& outbound);

// Returns the tunnels of a WireGuard outbound, each named by its private key and the server's public key. Of
// two devices that open the same tunnel, the server answers only the one that it heard last.
std::vector<std::string> TunnelsOf(const json::object& outbound);

// Whether the outbound is a tunnel of WireGuard or AmneziaWG.
bool IsTunnel(const json::value& outbound);

// Whether the outbound is a tunnel whose private key is "". It is kept for its other settings, and not used.
bool IsTunnelWithoutKey(const json::value& outbound);

}  // namespace core
