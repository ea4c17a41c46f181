#include "servers/amneziawg/host_network.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>
#include <memory>

#include <arpa/inet.h>
#include <fmt/format.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sys/ioctl.h>

#include "base/c_library.h"
#include "base/files/descriptor.h"

namespace servers::amneziawg {
namespace {

std::uint32_t numberOf(const sockaddr* address) {
  return ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr);
}

// Calls the function for each IPv4 address of the host until it returns true.
void findIPv4(const std::function<bool(const ifaddrs&)>& matches) {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return;
  const Owned<ifaddrs, freeifaddrs> owner(first);
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next)
    if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET && matches(*entry)) return;
}

bool mayLeadOut(const ifaddrs& entry) {
  constexpr std::string_view tunnelsAndBridges[] = {"tolvi-awg", "awg", "wg", "docker", "br-", "veth"};
  const std::string_view name = entry.ifa_name;
  if (!(entry.ifa_flags & IFF_UP) || entry.ifa_flags & IFF_LOOPBACK) return false;
  if (std::ranges::any_of(tunnelsAndBridges, [&](auto prefix) { return name.starts_with(prefix); }))
    return false;
  const std::uint32_t address = numberOf(entry.ifa_addr);
  const bool isLinkLocal = address >> 16 == 0xa9fe;
  const bool isLoopback = address >> 24 == 127;
  return !isLinkLocal && !isLoopback;
}

std::string addressText(const ifaddrs& entry) {
  char text[INET_ADDRSTRLEN] = "";
  inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(entry.ifa_addr)->sin_addr, text, sizeof text);
  return fmt::format("{}/{}", text, entry.ifa_netmask ? std::popcount(numberOf(entry.ifa_netmask)) : 32);
}

}  // namespace

std::string DefaultInterface() {
  std::string found = "eth0";
  findIPv4([&](const ifaddrs& entry) {
    if (!mayLeadOut(entry)) return false;
    found = entry.ifa_name;
    return true;
  });
  // A second address of an interface may carry a label, such as "eth0:1".
  return found.substr(0, found.find(':'));
}

bool HasAddresses(const std::string& interface, const std::vector<std::string>& addresses) {
  std::vector<std::string> present;
  findIPv4([&](const ifaddrs& entry) {
    if (entry.ifa_name == interface) present.push_back(addressText(entry));
    return false;
  });
  return std::ranges::all_of(
      addresses, [&](auto& address) { return std::ranges::find(present, address) != present.end(); });
}

std::string OtherInterfaceWith(const std::vector<std::string>& addresses, const std::string& interface) {
  std::string other;
  findIPv4([&](const ifaddrs& entry) {
    if (entry.ifa_name != interface && std::ranges::count(addresses, addressText(entry)))
      other = entry.ifa_name;
    return !other.empty();
  });
  return other;
}

bool IsUp(const std::string& interface, std::int64_t mtu) {
  const Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  ifreq request{};
  std::strncpy(request.ifr_name, interface.c_str(), IFNAMSIZ - 1);
  if (ioctl(socket.Get(), SIOCGIFMTU, &request) != 0 || request.ifr_mtu != mtu) return false;
  return ioctl(socket.Get(), SIOCGIFFLAGS, &request) == 0 && request.ifr_flags & IFF_UP;
}

}  // namespace servers::amneziawg
