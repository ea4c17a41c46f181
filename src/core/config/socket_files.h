// Inbounds that listen on a Unix socket instead of a port.
#pragma once

#include "core/config/document.h"

namespace core {

// Returns the socket's path without the mode that may follow it, or "" for an inbound on a port. The name of
// an abstract socket begins with "@".
std::string SocketPathOf(const InboundConfig& inbound);

// Whether a process listens on the socket file. False for an abstract socket.
bool IsSocketInUse(const std::string& path);

// Removes the inbounds' socket files on which nobody listens. A core that was killed leaves them behind, and
// no core can bind a file that exists.
void RemoveStaleSockets(const Config& config);

}  // namespace core
