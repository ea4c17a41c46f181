// The parameters of a share link that describe TLS or REALITY. They are picked from the stream settings by
// name, so that the server's keys and certificates stay out.
#pragma once

#include "subscription/collect/endpoint.h"
#include "subscription/links/syntax.h"

namespace subscription {

// Sets "alpn", "sni", "fp", "ech", "vcn", "pcs" and "cs", as far as the stream has them.
void ApplyShareTLSParams(const json::value& stream, LinkParams& params);

// Sets "sni", "sid", "pbk", "fp", "pqv" and "spx". Server name and short id are drawn anew on each call; the
// spider path is stable for `clientKey`.
void ApplyShareRealityParams(const json::value& stream, std::string_view clientKey, LinkParams& params);

// Replaces those TLS parameters that the endpoint overrides.
void ApplyExternalProxyTLSParams(const Endpoint& endpoint, LinkParams& params);

}  // namespace subscription
