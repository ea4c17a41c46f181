// The addresses of this machine.
#pragma once

#include "net/address_guard.h"

namespace net {

// Returns the source address of outgoing traffic, for displaying the panel's URL: an IPv6 address only where
// there is no route over IPv4, and "" if there is none at all.
std::string OwnAddress();

// Returns the addresses of all network interfaces.
std::vector<Address> InterfaceAddresses();

}  // namespace net
