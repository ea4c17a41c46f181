// Facts about the host's network interfaces, as the calling thread sees them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace servers::amneziawg {

// Returns the interface through which the host seems to reach the internet: the first that is up, is no
// tunnel, bridge or container's, and has a routable IPv4 address. Returns "eth0" if there is none.
std::string DefaultInterface();

// Whether the interface has all of these IPv4 addresses, each with its prefix length.
bool HasAddresses(const std::string& interface, const std::vector<std::string>& addresses);

// Returns another interface that has one of these addresses, or "".
std::string OtherInterfaceWith(const std::vector<std::string>& addresses, const std::string& interface);

// Whether there is such an interface that is up and has this MTU.
bool IsUp(const std::string& interface, std::int64_t mtu);

}  // namespace servers::amneziawg
