// Connects to the first of a server's addresses that answers, and sends it some first bytes. It belongs to
// the thread of its loop. Destroy it to cancel.
#pragma once

#include "servers/relay/dial.h"

namespace servers::mtproto {

class Dial {
 public:
  // A connection without a callback, which may hold received bytes already, or why no address answers.
  using Outcome = Result<std::unique_ptr<net::Stream>>;

  // With an `upstream` the way leads through it, and never around it. It must outlive the dial.
  Dial(net::Loop& loop, std::vector<net::Endpoint> addresses, const Relay* upstream, std::string firstBytes,
       net::LastCall<Outcome> done);
  Dial(const Dial&) = delete;

 private:
  void tryNext();
  void connect(const net::Endpoint& address);
  void proceed();
  void take(std::unique_ptr<net::Stream> connection);
  void fail(Error error);

  net::Loop& loop_;
  std::vector<net::Endpoint> addresses_;  // yet to be tried, the next one last
  const Relay* const upstream_;
  std::string unsent_;
  net::LastCall<Outcome> done_;
  Error failure_{"timeout", {}};  // of the last address
  std::unique_ptr<RelayDial> relayed_;
  std::unique_ptr<net::Stream> connection_;
  net::Timer timer_;  // until the next address
};

}  // namespace servers::mtproto
