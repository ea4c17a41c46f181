// From which addresses the clients of the panel's own servers are connected.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>

namespace servers {

using Sightings = std::map<std::string, std::int64_t>;  // by address: when it was last seen, in seconds
using ClientIPs = std::map<std::string, Sightings>;  // by email

inline void AddSighting(ClientIPs& clients, const std::string& email, const std::string& address,
                        std::int64_t seen) {
  std::int64_t& latest = clients[email][address];
  latest = std::max(latest, seen);
}

}  // namespace servers
