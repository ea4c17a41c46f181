// The Clash proxies of WireGuard and AmneziaWG inbounds, without name, server and port.
#pragma once

#include "subscription/clash/protocols.h"
#include "subscription/collect/entry.h"

namespace subscription::clash {

Proxy BuildWireguardProxy(const Entry& entry);
Proxy BuildAmneziaWGProxy(const Entry& entry);

}  // namespace subscription::clash
