// The address of the client behind reverse proxies. Forwarding headers are believed only if the connection
// comes from a trusted proxy.
//
// `trusted` is a comma-separated list of addresses and CIDR prefixes; invalid items are skipped.
#pragma once

#include "web/http.h"

namespace web {

bool IsTrustedProxy(std::string_view address, std::string_view trusted);

// Uses X-Forwarded-For or X-Real-IP, and the connection's peer if neither is present or they disagree.
// Returns "unknown" if the request has no valid peer address.
std::string ClientAddress(const Request& request, std::string_view trusted);

}  // namespace web
