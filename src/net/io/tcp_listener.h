// Accepts TCP connections on a loop.
#pragma once

#include "net/io/tcp_socket.h"

namespace net {

class TcpListener {
 public:
  // Takes a new connection, whose remote end is `remote`. It must not destroy the listener.
  using Accepted = std::function<void(std::unique_ptr<TcpSocket> connection, const Endpoint& remote)>;

  // "::" binds all addresses of both families (of IPv4 alone on a host without IPv6), port 0 a free port.
  static Result<std::unique_ptr<TcpListener>> Open(Loop& loop, const Endpoint& local, Accepted accepted);

  Endpoint Local() const { return local_; }

 private:
  TcpListener(Loop& loop, Descriptor socket, const Endpoint& local, Accepted accepted);
  void accept();
  void pause(const char* why);

  Loop& loop_;
  const Descriptor socket_;
  const Endpoint local_;
  const Accepted accepted_;
  Watch watch_;
  Timer resting_;
};

}  // namespace net
