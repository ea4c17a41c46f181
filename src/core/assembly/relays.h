// Adds relays to the configuration. A relay is a VLESS inbound on loopback through which one of the panel's
// own protocol servers sends an inbound's connections into the core, so that the core's routing applies to
// them. It has the clients whom the server lets in.
#pragma once

#include "core/assembly/draft.h"
#include "store/views/core_data.h"

namespace core {

// Whether one of the panel's own servers serves the inbound and needs a relay: not in the system's kernel.
bool NeedsRelay(const Inbound& inbound);

// Returns a client as a relay has him. For the other arguments, see servers::RelayId. He is on a user level
// at which the core counts nothing, because the panel's own servers count.
json::object RelayedClient(const std::string& secret, std::int64_t row, const std::string& email);

// Adds the clients' level, and a relay for each inbound that needs one; one whose tag is taken is left out.
// Fails if the policy is malformed.
Result<void> InjectRelays(Draft& draft, const store::CoreData& data, const std::string& secret);

// A client of an AmneziaWG inbound whose IPv6 traffic leaves from the address that he has in the tunnel.
struct OwnAddress {
  std::string Email;
  std::string IPv6;
};
std::vector<OwnAddress> OwnAddressesOf(const Inbound& inbound);

// Adds an outbound and a routing rule for each of these clients. Call it after InjectRelays and
// HideCorePorts.
void InjectOwnIPv6Egress(Draft& draft, std::span<const Inbound> inbounds);

}  // namespace core
