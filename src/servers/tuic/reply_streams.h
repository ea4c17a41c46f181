// Sends messages to a client, each on a one-way stream of its own. Clients allow only so many streams at a
// time, so messages may have to wait. When too many do, new ones are lost, as datagrams may be.
#pragma once

#include <deque>
#include <list>

#include "net/quic/connection.h"

namespace servers::tuic {

class ReplyStreams {
 public:
  explicit ReplyStreams(net::quic::Connection& connection) : connection_(connection) {}

  void Send(std::string message);

  // Sends what the client allows now. Call it when the connection reports a change.
  void SendWaiting();

 private:
  struct Unsent {
    std::unique_ptr<net::quic::Stream> Stream;
    std::string Rest;
  };
  bool begin(std::string& message);
  void proceed(std::list<Unsent>::iterator place);

  net::quic::Connection& connection_;
  std::deque<std::string> waiting_;
  std::list<Unsent> unsent_;  // begun, but the client has no room for the rest yet
  std::size_t held_ = 0;  // bytes of all these
};

}  // namespace servers::tuic
