// Copies bytes between a client's stream and its connection through a relay, in both directions, until both
// have ended or the connection is beyond hope. It belongs to the thread of its loop.
#pragma once

#include "net/io/last_call.h"
#include "net/io/stream.h"

namespace servers {

class TwoWayCopy {
 public:
  struct Hooks {
    // Called for bytes that have arrived at the other side, as far as its stream can tell.
    std::function<void(std::size_t count)> Uploaded;
    std::function<void(std::size_t count)> Downloaded;

    // It should destroy the copy, which closes both ends. A peer that did not get everything sees a reset.
    net::LastCall<> Ended;
  };

  // When the other side learns that the client has ended its upload: once it has sent nothing for so long.
  // The core must learn it late, as it then soon closes the connection, even while a download is under way.
  static constexpr std::chrono::milliseconds AtOnce{0};
  static constexpr std::chrono::milliseconds AfterAPause{3000};

  // It ends after `mostQuiet` without a byte, as a peer may have vanished.
  TwoWayCopy(net::Loop& loop, std::unique_ptr<net::Stream> client, std::unique_ptr<net::Stream> relay,
             Hooks hooks, std::chrono::milliseconds uploadEnds = AfterAPause,
             std::chrono::milliseconds mostQuiet = std::chrono::hours(2));
  TwoWayCopy(const TwoWayCopy&) = delete;

 private:
  struct Count {
    std::uint64_t Written = 0;  // bytes
    std::uint64_t Reported = 0;
  };

  void run();
  static bool pump(net::Stream& from, net::Stream& to, Count& count);
  void report();
  std::chrono::milliseconds patience() const;
  void end();
  void check();

  const std::unique_ptr<net::Stream> client_;
  const std::unique_ptr<net::Stream> relay_;
  Hooks hooks_;
  const std::chrono::milliseconds uploadEnds_;
  const std::chrono::milliseconds mostQuiet_;
  Count uploaded_;
  Count downloaded_;
  bool uploadEnded_ = false;
  bool uploadClosed_ = false;  // the relay knows that it has ended
  bool downloadEnded_ = false;
  net::Moment stillSince_;
  std::chrono::milliseconds patience_{};  // as patience() was at the end of the last run
  net::Timer timer_;
  net::Timer reporting_;  // no stream tells when the last bytes have arrived
};

}  // namespace servers
