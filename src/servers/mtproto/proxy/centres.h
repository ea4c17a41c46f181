// Where Telegram's data centres are.
#pragma once

#include "servers/mtproto/proxy/config.h"

namespace servers::mtproto {

// Puts the addresses into the order in which to try them, and leaves out those that shall not be used.
std::vector<net::Endpoint> InOrder(std::vector<net::Endpoint> addresses, AddressChoice choice);

// Returns the addresses of a data centre by the number that a client asks for: negative for its media
// servers, and 10,000 higher for the test servers. Returns none for an unknown number.
std::vector<net::Endpoint> AddressesOf(int centre);

}  // namespace servers::mtproto
