// The Clash proxies of the panel's own inbounds.
#pragma once

#include "subscription/clash/protocols.h"
#include "subscription/collect/entry.h"

namespace subscription::clash {

// Returns the proxy of one client at one endpoint, without its name.
Proxy BuildProxy(const Entry& entry, const Endpoint& endpoint);

// Returns the transport that the proxy's name shows.
std::string_view TransportInName(const InboundView& inbound);

}  // namespace subscription::clash
