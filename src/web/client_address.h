// The address of the client behind reverse proxies. Forwarding headers are believed only if the connection
// comes from a trusted proxy.
//
// `trusted` is a comma-separated list of addresses and CIDR prefixes; invalid items are skipped.
#pragma once

#include "web/http.h"

namespace web {

bool IsTrustedProxy(std::string_view address, std::string_view trusted);

// Uses X-Forwarded-For or X-Real-IP, and the connection's peer if neither is present or they disagree. An
// X-Real-IP that is itself a trusted proxy doesn't count then: it is another one on the way. Returns
// "unknown" if the request has no valid peer address.
std::string ClientAddress(const Request& request, std::string_view trusted);

// Returns what counts as one client in limits: an IPv4 address itself, and the first 64 bits of an IPv6
// address, as everybody has at least so many to choose from.
std::string NetworkOf(const std::string& address);

// Returns the networks around that, the smallest first, from which one customer of a hoster or provider may
// choose addresses: /24 of IPv4, and /56 and /48 of IPv6.
std::vector<std::string> NetworksAround(const std::string& address);

}  // namespace web
