// The app of a TUIC client, which stands in for ClientApp because no core speaks TUIC.
#pragma once

#include <list>

#include "net/io/tcp_listener.h"
#include "net/quic/client_fixture.h"
#include "real_core/traffic.h"
#include "servers/relay/two_way_copy.h"

namespace test {

class TuicApp {
 public:
  // Connects to a server on loopback, and logs in.
  TuicApp(std::int64_t serverPort, const std::string& uuid, const std::string& password);
  ~TuicApp();

  bool Download(std::size_t bytes = 256 << 10) const { return SlowDownload(port_).Fetch(bytes); }
  bool IsLockedOut() const { return !SlowDownload(port_).Fetch(1, std::chrono::seconds(2)); }
  SlowDownload StartDownload() const { return SlowDownload(port_); }

  // The port on loopback at which the app takes connections over SOCKS.
  std::int64_t SocksPort() const { return port_; }

 private:
  // One connection over SOCKS.
  struct Visit {
    std::unique_ptr<net::Stream> Download;
    int Requests = 0;
    std::unique_ptr<servers::TwoWayCopy> Copy;
  };

  void logIn(const std::string& uuid, const std::string& password);
  void serve(std::unique_ptr<net::TcpSocket> download);
  void answer(std::list<Visit>::iterator visit);

  const std::unique_ptr<net::Loop> loop_;
  std::unique_ptr<net::quic::Client> client_;
  std::unique_ptr<net::TcpListener> listener_;
  std::list<Visit> visits_;
  std::int64_t port_ = 0;
};

}  // namespace test
