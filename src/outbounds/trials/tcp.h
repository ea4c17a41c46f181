// Tests an outbound by connecting to the servers that it names, without the core.
#pragma once

#include "base/threads/context.h"
#include "outbounds/trials/result.h"

namespace outbounds {

// Whether the outbound reaches its server over UDP, where connecting tells nothing.
bool IsOverUdp(const json::object& outbound);

// Returns the servers as "host:port".
std::vector<std::string> EndpointsOf(const json::object& outbound);

// Takes about 5 s at most. Success means that at least one server accepted a connection.
TestOutboundResult TestOverTcp(const Context& context, const json::object& outbound);

// Connects to all servers, given as "host:port", at the same time and hangs up at once. Returns when each has
// accepted or refused, or the context ends. Takes no thread for each server.
std::vector<TestEndpointResult> ConnectToAll(const Context& context,
                                             const std::vector<std::string>& endpoints);

}  // namespace outbounds
