// Adapts clients to an inbound. A client has the same values on all its inbounds, but not every inbound
// supports all of them.
#pragma once

#include <span>

#include "model/clients/client.h"
#include "model/inbounds/inbound.h"

namespace changes {

// Selects the tunnel addresses meant for this inbound, clears a flow that it doesn't support, and replaces a
// password that is not a valid key for its Shadowsocks method with a random key.
void FitToInbound(const Inbound& inbound, const json::value& settings, std::span<Client> clients);

// Returns whether clients of this inbound may have a flow.
bool CarriesFlow(const Inbound& inbound, const json::value& settings);

}  // namespace changes
