// A child process that stands in for the core where only its sockets matter: it sends back whatever it gets,
// over TCP, UDP and a Unix socket.
#pragma once

#include <cstdint>
#include <string>

#include <sys/socket.h>

#include "base/files/descriptor.h"

namespace test {

class EchoProcess {
 public:
  // Listens on all addresses of IPv4 and IPv6, and on the Unix socket `path` if it isn't "".
  explicit EchoProcess(const std::string& path = "");
  ~EchoProcess();
  EchoProcess(const EchoProcess&) = delete;

  int Id() const { return id_; }

  // The same for TCP and UDP.
  std::int64_t Port() const { return port_; }

 private:
  int id_ = 0;
  std::int64_t port_ = 0;
};

// A client of the process.
class EchoClient {
 public:
  // `host` and `from` are literal addresses; `type` is SOCK_STREAM or SOCK_DGRAM.
  EchoClient(const std::string& host, std::int64_t port, int type, const std::string& from = "");
  explicit EchoClient(const std::string& path);

  // Its own address and port, as the core's access log has them.
  std::string Source() const;

  // Whether an answer comes. Waits up to `patience` milliseconds for one over UDP.
  bool IsServed(int patience = 10'000) const;

 private:
  Descriptor socket_;
};

}  // namespace test
