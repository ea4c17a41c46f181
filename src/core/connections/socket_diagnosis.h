// Watching and ending TCP connections through the kernel's socket diagnosis.
#pragma once

#include <chrono>
#include <set>
#include <unordered_map>

#include "core/connections/core_sockets.h"

namespace core {

// Returns the second choice for machines on which the core's sockets can't be duplicated: the kernel ends
// connections for a process that may administer the network. Returns null if this one may not.
std::unique_ptr<CoreSockets> DiagnoseSockets();

// Ends what these visitors have open to other programs of this machine, such as a proxy in front of the core,
// and returns who had anything open. Spares the programs of root and of the panel's own user, such as remote
// logins: a proxy may have been told a visitor that somebody has made up.
Result<std::set<net::Endpoint>> EndAtProxies(const std::set<net::Endpoint>& visitors);

// Returns how long ago something last came over each connection of this machine, by its other end. That is
// data, or the acknowledgement of data, and not of a probe whether the other end is still there.
Result<std::unordered_map<net::Endpoint, std::chrono::milliseconds>> SilenceByPeer();

}  // namespace core
