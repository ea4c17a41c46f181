// TCP connections to other machines.
#pragma once

#include "base/descriptor.h"
#include "net/address_guard.h"

namespace net {

enum class Reach { Public, Private };  // Public refuses what IsBlockedIP tells, as PrivateAddress

// Tries the host's addresses in order and dials those that were checked, never the name again. The socket
// doesn't block.
Result<Descriptor> Dial(const Context& context, const std::string& host, std::uint16_t port, Reach reach);

// Waits until the socket can be read (POLLIN) or written (POLLOUT), or the context ends.
Result<void> WaitFor(const Context& context, const Descriptor& socket, short events);

// How long poll may wait, for loops that check the context afterwards.
int PollTime(const Context& context);

}  // namespace net
