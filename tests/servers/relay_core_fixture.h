// A core with the relay of one inbound: the stand-in, or the real one that TEST_REAL_CORE names. Whatever
// address a client asks for, the core connects to 127.0.0.1, as tunnels don't carry loopback addresses.
#pragma once

#include "base/process/child_process.h"
#include "servers/relay/dial.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"

namespace servers {

class RelayCore {
 public:
  // Knows the clients anna and ben, with and without their traffic rows 7 and 8. If a port is given, the core
  // runs in the network of the calling thread; see WithOwnNetwork.
  explicit RelayCore(std::int64_t ownPort = 0);

  const servers::Relay Relay;

  // Between them, nothing listens.
  void Stop() { core_.reset(); }
  void Start();

 private:
  const bool hasOwnNetwork_;
  const test::TemporaryFolder folder_;
  const test::StandinCore standin_{folder_ / "bin"};
  std::unique_ptr<ChildProcess> core_;
};

}  // namespace servers
