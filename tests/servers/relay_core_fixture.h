// A core with the relay of one inbound: the stand-in, or the real one that TEST_REAL_CORE names. Whatever
// address a client asks for, the core connects to 127.0.0.1, as tunnels don't carry loopback addresses.
#pragma once

#include "base/process/child_process.h"
#include "net/io/endpoint.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"

namespace servers {

class RelayCore {
 public:
  // Every email has an account with the password. If a port is given, the core runs in the network of the
  // calling thread; see WithOwnNetwork.
  RelayCore(const std::vector<std::string>& emails, const std::string& password, std::int64_t ownPort = 0);

  // Where the relay listens.
  net::Endpoint Address() const;

 private:
  const std::int64_t port_;
  const test::TemporaryFolder folder_;
  const test::StandinCore standin_{folder_ / "bin"};
  std::unique_ptr<ChildProcess> core_;
};

}  // namespace servers
