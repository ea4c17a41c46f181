// Which address a subscription tells clients to connect to.
#pragma once

#include "store/views/subscription.h"

namespace subscription {

// False for "" and for loopback and unspecified addresses. Names and private addresses count as routable.
bool IsRoutableHost(std::string_view host);

// Whether an inbound that listens there can only be reached from this machine.
bool ListenIsInternalOnly(std::string_view listen);

// Returns the request's host if it is routable, else `domain` if that is set.
std::string PublicHost(const std::string& requestHost, const std::string& domain);

// Returns the inbound's custom, node or listen address, by its strategy, or `otherwise` if it has none.
std::string ResolveInboundAddress(const Inbound& inbound, const store::NodeAddresses& nodes,
                                  const std::string& otherwise);

}  // namespace subscription
