// Connects to the first of a server's addresses that answers, and sends it some first bytes. It belongs to
// the thread of its loop. Destroy it to cancel.
#pragma once

#include "net/io/last_call.h"
#include "net/io/tcp_socket.h"

namespace servers::mtproto {

class Dial {
 public:
  // A connection without a callback, which may hold received bytes already, or why no address answers.
  using Outcome = Result<std::unique_ptr<net::Stream>>;

  // An `upstream` is a SOCKS5 server without a login, through which the way leads, and never around it.
  Dial(net::Loop& loop, std::vector<net::Endpoint> addresses, const std::optional<net::Endpoint>& upstream,
       std::string firstBytes, net::LastCall<Outcome> done);
  Dial(const Dial&) = delete;

 private:
  void tryNext();
  void connect(const net::Endpoint& address);
  void proceed();
  void fail(Error error);

  net::Loop& loop_;
  std::vector<net::Endpoint> addresses_;  // yet to be tried, the next one last
  const std::optional<net::Endpoint> upstream_;
  const std::string firstBytes_;
  std::string unsent_;
  net::LastCall<Outcome> done_;
  Error failure_{"timeout", {}};  // of the last address
  std::unique_ptr<net::Stream> connection_;
  net::Timer timer_;  // until the next address
};

}  // namespace servers::mtproto
