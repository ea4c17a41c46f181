// A user whose password nobody knows. It stands in for the users of an inbound that would be open without
// any.
#pragma once

#include <string>
#include <string_view>

namespace core {

// No client can have this email, because of the space.
inline constexpr std::string_view PlaceholderName = "no client";

// Returns up to 32 random bytes in base64. They stay the same while the process lives, so that a rebuilt
// configuration equals the running one.
std::string PlaceholderPassword(std::size_t bytes = 32);

}  // namespace core
