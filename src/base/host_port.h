// The square brackets around an IPv6 address, which it needs in front of a port and nowhere else.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Removes all square brackets from both ends.
std::string_view WithoutBrackets(std::string_view host);

// Returns "host:port", with exactly one pair of brackets around an IPv6 address.
std::string JoinHostPort(std::string_view host, std::int64_t port);
