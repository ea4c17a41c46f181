// The outbound, tagged "proxy", through which a client's core reaches the server, and its stream settings.
#pragma once

#include "model/stream/client_tls.h"
#include "subscription/collect/entry.h"

namespace subscription {

// Returns nullopt if the core doesn't speak the protocol, or for a WireGuard client whose private key isn't
// stored. `stream` comes from ClientStream, and `own` from TlsOf. An empty `mux` means none; the endpoint may
// bring its own.
std::optional<json::object> ProxyOutbound(const Entry& entry, const Endpoint& endpoint,
                                          const json::object& stream, const ClientTls& own,
                                          const json::object& mux);

// Returns nullopt if the link can't be read, or the core no longer has its transport.
std::optional<json::object> ParsedExternalOutbound(std::string_view link);

// Returns the client's side of the transport, without security. `globalMasks` are added to the inbound's.
json::object ClientStream(const Entry& entry, const json::object& globalMasks);

// Adds the security to the result of ClientStream, and applies the endpoint's overrides to the rest.
json::object EndpointStream(json::object stream, const Endpoint& endpoint, const ClientTls& tls);

}  // namespace subscription
