// Sees which of many servers accept a TCP connection.
#pragma once

#include "base/threads/context.h"
#include "outbounds/trials/result.h"

namespace outbounds {

// Connects to all servers, given as "host:port", at the same time and hangs up at once. Returns when each has
// accepted or refused, or the context ends. Takes no thread for each server.
std::vector<TestEndpointResult> ConnectToAll(const Context& context,
                                             const std::vector<std::string>& endpoints);

}  // namespace outbounds
