// Which address a subscription tells clients to connect to.
#pragma once

#include "store/views/subscription.h"

namespace subscription {

// Whether an inbound that listens there can only be reached from this machine.
bool ListenIsInternalOnly(std::string_view listen);

// Returns the request's host if apps can reach the server by it, else the first of the `configured` names
// that isn't "". A proxy that doesn't pass the host on leaves its own name for this server in its place,
// which may be a private address, so that only counts where nothing is configured. Returns the result of
// `ownHost` if there is nothing else.
std::string PublicHost(const std::string& requestHost, const std::vector<std::string>& configured,
                       const std::function<std::string()>& ownHost);

// Returns the inbound's custom, node or listen address, by its strategy, or `otherwise` if it has none.
std::string ResolveInboundAddress(const Inbound& inbound, const store::NodeAddresses& nodes,
                                  const std::string& otherwise);

}  // namespace subscription
