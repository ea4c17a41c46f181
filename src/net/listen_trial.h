// Whether a server could listen somewhere, and a port where it surely can.
#pragma once

#include <cstdint>

#include "base/files/descriptor.h"
#include "base/result.h"

namespace net {

inline constexpr ErrorKind PortBusy;

// Opens a TCP listener and closes it again. An empty address means all interfaces; port 0 tests only the
// address. Fails with PortBusy if another program has the port.
Result<void> TryListen(const std::string& address, std::int64_t port);

// A port that was free for TCP and UDP on every IPv4 address. The system gives it to nobody else while this
// object lives, but a server that sets SO_REUSEADDR and SO_REUSEPORT, as the core does, can listen there.
class ReservedPort {
 public:
  static Result<ReservedPort> Take();

  std::int64_t Number() const { return number_; }

 private:
  std::int64_t number_ = 0;
  Descriptor tcp_;
  Descriptor udp_;
};

}  // namespace net
