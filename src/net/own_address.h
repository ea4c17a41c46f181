// The source address of this machine's outgoing traffic, for displaying the panel's URL.
#pragma once

#include <string>

namespace net {

// Returns "" if there is no route to the internet.
std::string OwnAddress();

}  // namespace net
