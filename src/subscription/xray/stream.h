// From an inbound's stream settings to those of a client that connects to it.
#pragma once

#include "subscription/collect/entry.h"

namespace subscription {

// Returns the client's side of the transport and security.
// REALITY's server name and short id are drawn anew on each call. `globalMasks` are added to the inbound's.
json::object ClientStream(const Entry& entry, const json::object& globalMasks);

// Applies the endpoint's overrides to the result of ClientStream.
json::object EndpointStream(json::object stream, const Endpoint& endpoint);

}  // namespace subscription
