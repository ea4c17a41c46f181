// Copies bytes between a client's stream and its connection through a relay, in both directions, until both
// have ended or the connection is beyond hope. It belongs to the thread of its loop.
#pragma once

#include "net/io/loop.h"
#include "net/io/stream.h"

namespace servers {

class TwoWayCopy {
 public:
  struct Hooks {
    // Called for bytes that the other side has taken.
    std::function<void(std::size_t count)> Uploaded;
    std::function<void(std::size_t count)> Downloaded;

    // Called once, from the loop. It should destroy the copy, which closes both ends. A peer that did not get
    // everything sees a reset.
    std::function<void()> Ended;
  };

  // When the other side learns that the client has ended its upload. The core must learn it late, as it then
  // soon closes the connection, even while a download is under way.
  enum class UploadEnd { AfterAPause, Immediate };

  TwoWayCopy(net::Loop& loop, std::unique_ptr<net::Stream> client, std::unique_ptr<net::Stream> relay,
             Hooks hooks, UploadEnd uploadEnd = UploadEnd::AfterAPause);
  TwoWayCopy(const TwoWayCopy&) = delete;

 private:
  void run();
  bool pump(net::Stream& from, net::Stream& to, const std::function<void(std::size_t)>& moved);
  std::chrono::seconds patience() const;
  void end() const;
  void check();

  const std::unique_ptr<net::Stream> client_;
  const std::unique_ptr<net::Stream> relay_;
  const Hooks hooks_;
  const UploadEnd uploadEnd_;
  bool uploadEnded_ = false;
  bool uploadClosed_ = false;  // the relay knows that it has ended
  bool downloadEnded_ = false;
  net::Moment stillSince_;
  std::chrono::seconds patience_{};  // as patience() was at the end of the last run
  net::Timer timer_;
};

}  // namespace servers
