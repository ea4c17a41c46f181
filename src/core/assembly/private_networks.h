// Keeps clients out of private networks and away from this machine's own services. What the operator's rules
// send there may pass, and so may the core's questions to DNS servers.
#pragma once

#include "core/assembly/draft.h"

namespace core {

// The core blocks private addresses only for its own protocols, not for what comes through a relay or an
// inbound of SOCKS or HTTP. This sends their traffic to copies of the outbounds and balancers that block them
// (public_twins.h), unless the rule for it names addresses or hosts. Call it after InjectRelays and before
// HideCorePorts.
void GuardPrivateNetworks(Draft& draft);

// Lets the core ask those of its DNS servers that are in private networks or on this machine, also if clients
// are kept from there. Does nothing for a server that the rules reach through a proxy.
void ReachDnsServers(Draft& draft);

}  // namespace core
