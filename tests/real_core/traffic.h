// Real traffic through a panel's core: a second core plays the client's app, and downloads from a server on
// loopback.
//
//   const test::ClientApp app(outbound);
//   EXPECT_TRUE(app.Download(1 << 20));
//   const test::SlowDownload slow = app.StartDownload();
//   ...  // change something in the panel
//   EXPECT_TRUE(slow.IsAlive());
//
// Apps ask for an address that is reserved for documentation, because a tunnel doesn't carry loopback
// addresses. The template of RealCoreTest redirects it to loopback.
#pragma once

#include "base/files/descriptor.h"
#include "base/json/json.h"
#include "base/process/child_process.h"
#include "support/temporary_folder.h"

namespace test {

// Returns the executable that TEST_REAL_CORE names, or "".
std::string RealCore();

// One connection that stays open, and on which the server sends only as much as is asked for.
class SlowDownload {
 public:
  // Connects through the SOCKS server at this port of loopback, which must need no login.
  explicit SlowDownload(std::int64_t socksPort);

  // Fetches more bytes. Returns false if the connection ends or stalls for `patience`.
  bool Fetch(std::size_t bytes, std::chrono::seconds patience = std::chrono::seconds(10)) const;

  // Whether new bytes still arrive.
  bool IsAlive() const { return Fetch(1024); }

 private:
  Descriptor socket_;
};

// A core beside the panel's, which ends with this object.
class OtherCore {
 public:
  // Waits until the core listens. Fails the test if it doesn't start.
  explicit OtherCore(json::object config);

 private:
  const TemporaryFolder folder_;
  std::unique_ptr<ChildProcess> process_;
};

class ClientApp {
 public:
  // `config` is one outbound, or a whole configuration with "outbounds", whose inbounds are then replaced.
  explicit ClientApp(json::object config);

  // Downloads on a new connection, and returns whether all bytes arrived.
  bool Download(std::size_t bytes = 256 << 10) const { return SlowDownload(port_).Fetch(bytes); }

  // Whether a new connection carries nothing. Waits less than Download, as some protocols refuse by silence.
  bool IsLockedOut() const { return !SlowDownload(port_).Fetch(1, std::chrono::seconds(2)); }

  // Opens a connection and fetches its first bytes. Fails the test if none arrive.
  SlowDownload StartDownload() const;

  // The port on loopback at which the app takes connections.
  std::int64_t SocksPort() const { return port_; }

 private:
  const std::int64_t port_;
  const OtherCore core_;
};

}  // namespace test
