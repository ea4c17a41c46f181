// TCP connections to other machines.
#pragma once

#include "base/files/descriptor.h"
#include "net/address_guard.h"

namespace net {

// With Public, addresses for which IsBlockedIP is true are refused with the error kind PrivateAddress.
enum class Reach { Public, Private };

// Resolves the host once and tries its addresses in order, so the address that was checked is the one that is
// connected to. Returns a non-blocking socket.
Result<Descriptor> Dial(const Context& context, const std::string& host, std::uint16_t port, Reach reach);

// A connection that is being made. Its socket becomes writable once it stands or has failed; Outcome tells
// which.
struct PendingDial {
  std::string Name;  // for errors, such as "dial tcp 192.0.2.1:443"
  Descriptor Socket;  // non-blocking

  static Result<PendingDial> Begin(const Address& address, std::uint16_t port);
  Result<void> Outcome() const;
};

// Waits until the socket can be read (POLLIN) or written (POLLOUT), or the context ends.
Result<void> WaitFor(const Context& context, const Descriptor& socket, short events);

// The timeout for poll() in milliseconds: the context's remaining time, at most an hour. Call it in a loop
// that checks the context.
int PollTime(const Context& context);

}  // namespace net
