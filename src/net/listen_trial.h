// Whether a server could listen somewhere.
#pragma once

#include <cstdint>

#include "base/result.h"

namespace net {

// Opens a TCP listener and closes it again. An empty address means all interfaces; port 0 tests only the
// address.
Result<void> TryListen(const std::string& address, std::int64_t port);

// Returns a TCP port on 127.0.0.1 that is free right now. The port is not reserved.
Result<std::int64_t> FreeLocalPort();

}  // namespace net
