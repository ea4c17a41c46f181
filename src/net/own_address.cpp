#include "net/own_address.h"

#include <memory>

#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/files/descriptor.h"

namespace net {
namespace {

// Connecting a UDP socket sends nothing, but chooses the address.
std::string sourceTowards(const char* destination) {
  const addrinfo numeric{.ai_flags = AI_NUMERICHOST, .ai_socktype = SOCK_DGRAM};
  addrinfo* found = nullptr;
  if (getaddrinfo(destination, "53", &numeric, &found) != 0) return {};
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> target(found, freeaddrinfo);
  const Descriptor socket(::socket(target->ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_storage own{};
  socklen_t size = sizeof own;
  if (connect(socket.Get(), target->ai_addr, target->ai_addrlen) != 0) return {};
  if (getsockname(socket.Get(), reinterpret_cast<sockaddr*>(&own), &size) != 0) return {};
  char text[INET6_ADDRSTRLEN + IF_NAMESIZE] = "";
  getnameinfo(reinterpret_cast<sockaddr*>(&own), size, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
  return text;
}

template <class Binary>
Address addressFrom(const Binary& binary) {
  return {std::string(reinterpret_cast<const char*>(&binary), sizeof binary)};
}

}  // namespace

std::string OwnAddress() {
  const std::string address = sourceTowards("198.51.100.1");
  return address.empty() ? sourceTowards("2001:db8::1") : address;
}

std::vector<Address> InterfaceAddresses() {
  ifaddrs* found = nullptr;
  if (getifaddrs(&found) != 0) return {};
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(found, freeifaddrs);
  std::vector<Address> addresses;
  for (const ifaddrs* next = found; next; next = next->ifa_next) {
    if (!next->ifa_addr) continue;
    if (const sockaddr* address = next->ifa_addr; address->sa_family == AF_INET)
      addresses.push_back(addressFrom(reinterpret_cast<const sockaddr_in*>(address)->sin_addr));
    else if (address->sa_family == AF_INET6)
      addresses.push_back(addressFrom(reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr));
  }
  return addresses;
}

}  // namespace net
