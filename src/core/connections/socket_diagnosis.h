// The second choice, where the core's sockets can't be duplicated: the kernel ends connections over TCP for a
// panel that may administer the network.
#pragma once

#include "core/connections/core_sockets.h"

namespace core {

// Returns null if the kernel doesn't do that for this process.
std::unique_ptr<CoreSockets> DiagnoseSockets();

}  // namespace core
