// The Clash proxies of the panel's own inbounds and of other servers' share links.
#pragma once

#include "subscription/clash/protocols.h"
#include "subscription/collect/entry.h"

namespace subscription::clash {

// Returns the proxy of one client at one endpoint, without its name.
Proxy BuildProxy(const Entry& entry, const Endpoint& endpoint);

// Returns the transport that the proxy's name shows.
std::string_view TransportInName(const InboundView& inbound);

// The Clash proxies of WireGuard and AmneziaWG inbounds, without name, server and port.
Proxy BuildWireguardProxy(const Entry& entry);
Proxy BuildAmneziaWGProxy(const Entry& entry);

// Returns the link's proxy, without its name. The link is untrusted; nullopt if it can't be read.
Proxy ClashProxyFromExternal(std::string_view link);

// Returns the proxy as Clash for Windows reads it: with only the keys that this app knows, or nullopt if it
// couldn't connect with those.
Proxy LegacyClashProxy(const json::object& proxy);

}  // namespace subscription::clash
