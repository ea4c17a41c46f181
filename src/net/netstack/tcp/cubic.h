// The congestion window of one connection, by CUBIC (RFC 9438).
#pragma once

#include "net/io/loop.h"

namespace net::netstack {

class Cubic {
 public:
  // In segments.
  double Window() const { return window_; }

  // To be called for acknowledged segments while the window is what limits the sender.
  void Grow(double segments, Moment now);

  // To be called once for each round trip in which segments were lost.
  void Reduce();

  // Starts again from one segment, after a retransmission timeout.
  void Collapse();

 private:
  double window_ = 10;
  double threshold_ = 1e9;  // where slow start ends
  double peak_ = 0;  // the window at the last loss
  double elapsed_ = 0;  // seconds of growth since then
  Moment grownAt_;
};

}  // namespace net::netstack
