// From which addresses the clients of the panel's own servers are connected.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>

#include "base/text/host_port.h"

namespace servers {

// By address: when the client was last heard from there, in seconds. AmneziaWG tells the last handshake,
// which a connected client repeats every 2 minutes.
using Sightings = std::map<std::string, std::int64_t>;
using ClientIPs = std::map<std::string, Sightings>;  // by email

// Notes that the client was heard from there. An IPv6 address gets brackets, as the core reports it: a client
// that uses both must not seem to have two addresses.
inline void AddSighting(ClientIPs& clients, const std::string& email, std::string_view address,
                        std::int64_t seen) {
  std::int64_t& latest = clients[email][Bracketed(address)];
  latest = std::max(latest, seen);
}

}  // namespace servers
