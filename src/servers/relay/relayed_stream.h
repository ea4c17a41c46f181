// A client's stream and its connection through the relay, which it opens by itself. It belongs to the thread
// of its loop.
#pragma once

#include "servers/relay/dial.h"
#include "servers/relay/two_way_copy.h"

namespace servers {

class RelayedStream {
 public:
  struct Hooks {
    std::function<void()> Opened = [] {};

    // Called for bytes that the other side has taken.
    std::function<void(std::size_t count)> Uploaded = [](std::size_t) {};
    std::function<void(std::size_t count)> Downloaded = [](std::size_t) {};

    // The reason is an error if the relay could not be opened. Destroying the object closes both ends.
    net::LastCall<Result<void>> Ended;
  };

  // The relay must outlive it. For `id`, see RelayDial.
  RelayedStream(net::Loop& loop, const Relay& relay, const std::string& id, const Address& target,
                std::unique_ptr<net::Stream> client, Hooks hooks);
  RelayedStream(const RelayedStream&) = delete;

 private:
  void open(Result<RelayDial::Opened> opened);

  net::Loop& loop_;
  Hooks hooks_;
  std::unique_ptr<net::Stream> client_;  // until the relay is reached
  std::unique_ptr<RelayDial> dial_;
  std::unique_ptr<TwoWayCopy> copy_;
};

}  // namespace servers
