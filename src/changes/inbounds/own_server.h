// Tries before a change whether the panel's own protocol servers could run with an inbound.
#pragma once

#include <functional>

#include "base/result.h"
#include "model/inbounds/inbound.h"

namespace changes {

// Whether the server of this inbound listens on the port.
using HoldsPort = std::function<bool(std::int64_t inboundId, std::int64_t port)>;

// Fails if the server could not start with the inbound's settings, on its address or on its port. `before` is
// the enabled inbound that it replaces, if any: what was broken there may stay so. Inbounds of nodes and of
// the core pass. Thread-safe.
Result<void> TryOwnServer(const Inbound& inbound, const Inbound* before, const HoldsPort& holdsPort);

}  // namespace changes
