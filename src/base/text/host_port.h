// The square brackets around an IPv6 address, which it needs in front of a port and nowhere else.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Removes all square brackets from both ends.
std::string_view WithoutBrackets(std::string_view host);

// Returns the host with exactly one pair of brackets if it is an IPv6 address, and without any if it isn't.
std::string Bracketed(std::string_view host);

// Returns "host:port", with exactly one pair of brackets around an IPv6 address.
std::string JoinHostPort(std::string_view host, std::int64_t port);

struct HostPort {
  std::string_view Host;  // without brackets
  std::string_view Port;  // as it stands
};

// Reads "host:port" or "[host]:port". Returns nullopt if there is no port, as in a bare IPv6 address. The
// result refers to `text`.
std::optional<HostPort> SplitHostPort(std::string_view text);
