// Whether a server could listen somewhere.
#pragma once

#include <cstdint>

#include "base/result.h"

namespace net {

// Opens a TCP listener for a moment. "" is every address; port 0 only tries the address.
Result<void> TryListen(const std::string& address, std::int64_t port);

// A TCP port on 127.0.0.1 that nobody has right now.
Result<std::int64_t> FreeLocalPort();

}  // namespace net
