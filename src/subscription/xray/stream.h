// Converts an inbound's stream settings to those of a client that connects to it.
#pragma once

#include "model/stream/client_tls.h"
#include "subscription/collect/entry.h"

namespace subscription {

// Returns the client's side of the transport, without security. `globalMasks` are added to the inbound's.
json::object ClientStream(const Entry& entry, const json::object& globalMasks);

// Adds the security to the result of ClientStream, and applies the endpoint's overrides to the rest.
json::object EndpointStream(json::object stream, const Endpoint& endpoint, const ClientTls& tls);

}  // namespace subscription
