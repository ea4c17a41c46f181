// Endpoints in the form that the system's socket calls take and return.
#pragma once

#include <netinet/in.h>

#include "net/io/endpoint.h"

namespace net {

union SocketAddress {
  sockaddr_in6 V6{};
  sockaddr_in V4;
  sockaddr Any;

  // In the endpoint's own family. Linux accepts an IPv4 destination on a dual-stack UDP socket too.
  static SocketAddress Of(const Endpoint& endpoint);

  socklen_t Size() const { return Any.sa_family == AF_INET ? sizeof V4 : sizeof V6; }
};

// The address must be of AF_INET or AF_INET6. The scope of a link-local address is lost.
Endpoint EndpointOf(const sockaddr& address);

}  // namespace net
