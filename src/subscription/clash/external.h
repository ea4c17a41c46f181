// The Clash proxies of other servers' share links.
#pragma once

#include "subscription/clash/protocols.h"

namespace subscription::clash {

// Returns the link's proxy, without its name. The link is untrusted; nullopt if it can't be read.
Proxy ClashProxyFromExternal(std::string_view link);

}  // namespace subscription::clash
