// Parsing of hosts and IP addresses, and the guard that keeps outgoing requests away from private networks.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/threads/context.h"

namespace net {

// An IPv4 or IPv6 address as 4 or 16 bytes. An IPv4-mapped IPv6 address is stored as IPv4.
struct Address {
  std::string Bytes;

  // Fails with "invalid IP address: TEXT".
  static Result<Address> Parse(std::string_view text);

  std::string Text() const;
  bool operator==(const Address&) const = default;
};

// A prefix such as "10.0.0.0/8", or a single address.
struct Prefix {
  Address Network;
  int Bits = 0;

  static Result<Prefix> Parse(std::string_view text);
  bool Contains(const Address& address) const;

  // The lowest address in it, whose host bits are all 0.
  Address First() const;
};

// Strips white space and brackets. Returns an address in its canonical form and a host name as it was typed;
// fails for anything else.
Result<std::string> NormalizeHost(std::string_view text);

// What belongs to this machine and to the networks around it. Clients of the core are kept away from it, too
// (core/assembly/private_networks.cpp).
inline constexpr const char* PrivateNetworks[] = {
    "0.0.0.0/8",     "10.0.0.0/8",     "100.64.0.0/10", "127.0.0.0/8", "169.254.0.0/16",
    "172.16.0.0/12", "192.168.0.0/16", "::/127",        "fc00::/7",    "fe80::/10"};

// Whether the address is in one of these networks, or not public for another reason, such as an old tunnel's.
bool IsBlockedIP(const Address& address);

inline constexpr ErrorKind PrivateAddress;

// With Usable, a machine without IPv6 gets no IPv6 addresses; All is for requests that leave elsewhere.
enum class Families { Usable, All };

// Returns all addresses of a host name, in the order in which to try them. A literal address resolves to
// itself.
Result<std::vector<Address>> Resolve(const Context& context, const std::string& host,
                                     Families families = Families::Usable);

// Fails with PrivateAddress if all of the host's addresses are blocked, and also fails if it can't be
// resolved. Meant for requests through a proxy, which resolves names itself; for direct connections, Dial
// checks the address that it really connects to.
Result<void> RejectPrivateHost(const Context& context, const std::string& host);

}  // namespace net
