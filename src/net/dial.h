// TCP connections to other machines.
#pragma once

#include "base/descriptor.h"
#include "net/address_guard.h"

namespace net {

// With Public, addresses for which IsBlockedIP is true are refused with the error kind PrivateAddress.
enum class Reach { Public, Private };

// Resolves the host once and tries its addresses in order, so the address that was checked is the one that is
// connected to. Returns a non-blocking socket.
Result<Descriptor> Dial(const Context& context, const std::string& host, std::uint16_t port, Reach reach);

// Waits until the socket can be read (POLLIN) or written (POLLOUT), or the context ends.
Result<void> WaitFor(const Context& context, const Descriptor& socket, short events);

// The timeout for poll() in milliseconds: the context's remaining time, at most an hour. Call it in a loop
// that checks the context.
int PollTime(const Context& context);

}  // namespace net
