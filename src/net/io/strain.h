// Tells whether a loop is so busy that other threads should take over what they can. That costs more
// processor time in all, so it is worth it only then. Call it on the loop's thread.
#pragma once

#include <ctime>

#include "net/io/loop.h"

namespace net {

class Strain {
 public:
  // It judges by the last few milliseconds.
  bool IsHigh(Moment now) {
    const std::chrono::duration<double> passed = now - since_;
    if (passed < shortestLook) return isHigh_;
    timespec used{};
    ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
    const double busy = static_cast<double>(used.tv_sec) + used.tv_nsec / 1e9;
    // With the others' help the loop is less busy, and still needs it.
    isHigh_ = busy - busyBefore_ > passed.count() * (isHigh_ ? 0.3 : 0.75);
    since_ = now;
    busyBefore_ = busy;
    return isHigh_;
  }

 private:
  static constexpr std::chrono::milliseconds shortestLook{5};

  Moment since_;
  double busyBefore_ = 0;  // seconds of the thread's processor time
  bool isHigh_ = false;
};

}  // namespace net
