// Hosts and addresses: their written form, and which of them outside requests may reach.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"

namespace net {

// An IPv4 or IPv6 address as 4 or 16 bytes. An IPv4 address written as IPv6 is the IPv4 address.
struct Address {
  std::string Bytes;

  static Result<Address> Parse(std::string_view text);  // "invalid IP address: TEXT"
  std::string Text() const;
  bool operator==(const Address&) const = default;
};

// A prefix such as "10.0.0.0/8", or a single address.
struct Prefix {
  Address Network;
  int Bits = 0;

  static Result<Prefix> Parse(std::string_view text);
  bool Contains(const Address& address) const;
};

// The host without white space and brackets: an address in its shortest form, or a name as it was typed.
Result<std::string> NormalizeHost(std::string_view text);

// Loopback, private, link-local, shared and the like: nothing that the internet reaches.
bool IsBlockedIP(const Address& address);

inline constexpr ErrorKind PrivateAddress;

// An address stands for itself; a name for all of its addresses, the one to try first in front.
Result<std::vector<Address>> Resolve(const Context& context, const std::string& host);

// Fails when none of the host's addresses may be reached. For requests through a proxy, which resolves names
// by itself; on direct connections the address that is really dialled is checked.
Result<void> RejectPrivateHost(const Context& context, const std::string& host);

}  // namespace net
