// Who gets into private networks and to this machine's own services: nobody by default, the core's questions
// to the DNS servers there, and whoever the operator's rules send there.
#pragma once

#include "core/assembly/draft.h"

namespace core {

// The core blocks private addresses only for its own protocols, not for what comes through a relay or an
// inbound of SOCKS or HTTP. Sends theirs to copies of the outbounds and balancers that do (public_twins.h),
// unless the rule that takes them names addresses or hosts. Call it after InjectRelays and before
// HideCorePorts.
void GuardPrivateNetworks(Draft& draft);

// Lets the core ask those of its DNS servers that are in private networks or on this machine, also if clients
// are kept from there. Does nothing for a server that the rules reach through a proxy.
void ReachDnsServers(Draft& draft);

}  // namespace core
