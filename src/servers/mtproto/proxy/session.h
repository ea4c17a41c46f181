// A client's connection from the answer to its hello on: to its data centre, until either leaves or the
// client may not go on. It belongs to the thread of its loop.
#pragma once

#include "servers/mtproto/proxy/client_stream.h"
#include "servers/mtproto/proxy/clients.h"
#include "servers/mtproto/proxy/dial.h"
#include "servers/mtproto/proxy/header.h"
#include "servers/relay/two_way_copy.h"

namespace servers::mtproto {

class Session {
 public:
  struct Sources {
    net::Loop& Loop;
    const Config& Settings;
    std::int64_t& Served;  // how many sessions lead to a data centre now
  };
  struct Hooks {
    std::function<void()> UsedUp;  // the client has no quota left
    net::LastCall<> Ended;  // it should destroy the session
  };

  // Sends the answer first.
  Session(const Sources& sources, std::unique_ptr<net::Stream> connection, ClientPtr client,
          std::string answer, Hooks hooks);
  Session(const Session&) = delete;
  ~Session();

  const mtproto::Client& Client() const { return *client_; }

 private:
  void readHeader();
  void serve(ClientHeader header);
  void ignore();
  void count(std::atomic<std::int64_t>& direction, std::size_t bytes) const;
  void endIfLeft();
  void endAfter(std::chrono::milliseconds time);

  const Sources sources_;
  Hooks hooks_;
  const ClientPtr client_;
  std::unique_ptr<ClientStream> stream_;  // until the data centre has answered
  std::string header_;
  bool isServed_ = false;
  std::unique_ptr<Dial> dial_;
  std::unique_ptr<TwoWayCopy> copy_;
  net::Timer timer_;
};

}  // namespace servers::mtproto
