// Which addresses outside requests may reach.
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

// Loopback, private, link-local, shared, reserved and the like: nothing that the internet reaches.
bool IsPrivate(const Address& address);

Result<std::vector<Address>> Resolve(const Context& context, const std::string& host);

}  // namespace net
