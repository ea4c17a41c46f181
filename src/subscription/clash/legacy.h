// The subset of proxies that Clash for Windows reads.
#pragma once

#include "subscription/clash/protocols.h"

namespace subscription::clash {

// Returns the proxy with only the keys that the app knows, or nullopt if it couldn't connect with those.
Proxy LegacyClashProxy(const json::object& proxy);

}  // namespace subscription::clash
