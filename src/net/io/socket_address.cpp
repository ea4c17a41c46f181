#include "net/io/socket_address.h"

#include <cstring>

namespace net {

SocketAddress SocketAddress::Of(const Endpoint& endpoint) {
  SocketAddress address;
  if (endpoint.Ip.IsV4()) {
    address.V4 = {.sin_family = AF_INET, .sin_port = htons(endpoint.Port)};
    std::memcpy(&address.V4.sin_addr, endpoint.Ip.View().data(), 4);
    return address;
  }
  address.V6 = {.sin6_family = AF_INET6, .sin6_port = htons(endpoint.Port)};
  std::memcpy(&address.V6.sin6_addr, endpoint.Ip.Bytes.data(), 16);
  return address;
}

Endpoint EndpointOf(const sockaddr& address) {
  SocketAddress copy;
  std::memcpy(static_cast<void*>(&copy), &address,
              address.sa_family == AF_INET ? sizeof copy.V4 : sizeof copy.V6);
  if (address.sa_family == AF_INET)
    return {Ip::FromBytes({reinterpret_cast<const char*>(&copy.V4.sin_addr), 4}), ntohs(copy.V4.sin_port)};
  return {Ip::FromBytes({reinterpret_cast<const char*>(&copy.V6.sin6_addr), 16}), ntohs(copy.V6.sin6_port)};
}

}  // namespace net
