// A server on loopback that takes connections and never says a word.
//
//   test::SilentServer silent;
//   ... // let the panel ask it
//   silent.Await(1);
//   EXPECT_EQ(panel.Get("/inbounds/list")["success"], true);
//   EXPECT_EQ(silent.Waiting(), 1);
#pragma once

#include <condition_variable>

#include "support/small_server.h"

namespace test {

class SilentServer {
 public:
  std::uint16_t Port() const { return server_.Port(); }

  // Returns the number of clients that are waiting.
  int Waiting() {
    const std::lock_guard lock(mutex_);
    return waiting_;
  }

  // Returns when so many are.
  void Await(int clients) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return waiting_ >= clients; });
  }

 private:
  void add(int clients) {
    const std::lock_guard lock(mutex_);
    waiting_ += clients;
    changed_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  int waiting_ = 0;
  SmallServer server_{[this](Peer& peer) {
    add(1);
    while (!peer.Read(1).empty()) {
    }
    add(-1);
  }};
};

}  // namespace test
