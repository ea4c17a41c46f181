// The core doesn't speak AmneziaWG. An outbound of that protocol is replaced by a bridge: a SOCKS outbound to
// the panel's own server, which sends the connections through the tunnel.
#pragma once

#include "base/json/json.h"

namespace core {

// How the core and the panel's own protocol servers reach each other.
struct ServerAccess {
  // The servers log in to their relays with it, and the core to the server for AmneziaWG outbounds. Generated
  // once per process.
  std::string Password;

  // Returns the port of the server for AmneziaWG outbounds. Called only if the configuration has such an
  // outbound.
  std::function<std::int64_t()> AmneziaWGEgressPort = [] { return 64900; };
};

bool IsAmneziaWGOutbound(const json::value& outbound);

// Returns the bridge for an AmneziaWG outbound. Fails if the outbound has no tag.
Result<json::value> BuildSocksBridge(const json::value& outbound, const ServerAccess& servers);

// Replaces every AmneziaWG outbound in the section by its bridge, but for those without a key, which
// LeaveOutTunnels removes.
Result<void> TransformAmneziaWGOutbounds(json::value& outbounds, const ServerAccess& servers);

}  // namespace core
