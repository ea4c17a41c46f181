// Watching and ending TCP connections through the kernel's socket diagnosis.
#pragma once

#include <chrono>
#include <unordered_map>

#include "core/connections/core_sockets.h"

namespace core {

// Returns the second choice for machines on which the core's sockets can't be duplicated: the kernel ends
// connections for a process that may administer the network. Returns null if this one may not.
std::unique_ptr<CoreSockets> DiagnoseSockets();

// Returns how long ago something last came over each connection of this machine, by its other end. That is
// data, or the acknowledgement of data, and not of a probe whether the other end is still there.
Result<std::unordered_map<net::Endpoint, std::chrono::milliseconds>> SilenceByPeer();

}  // namespace core
