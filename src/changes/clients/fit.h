// A client is one person with the same id and password everywhere, but not every inbound takes all of it.
#pragma once

#include <span>

#include "model/clients/client.h"
#include "model/inbounds/inbound.h"

namespace changes {

// Changes what doesn't suit the inbound: tunnel addresses that are meant for another, a flow that it can't
// carry, a password where it wants a key.
void FitToInbound(const Inbound& inbound, const json::value& settings, std::span<Client> clients);

bool CarriesFlow(const Inbound& inbound, const json::value& settings);

}  // namespace changes
