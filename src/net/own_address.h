// The source address of this machine's outgoing traffic, for displaying the panel's URL.
#pragma once

#include <string>

namespace net {

// Returns an IPv6 address only where there is no route over IPv4, and "" if there is none at all.
std::string OwnAddress();

}  // namespace net
