// Spaces out the retries of a periodic job, in runs of that job. Not thread-safe.
#pragma once

#include <algorithm>

namespace core {

class Backoff {
 public:
  Backoff(int shortest, int longest) : shortest_(shortest), longest_(longest), pause_(shortest) {}

  // Counts a run, and returns whether it is the one to retry. Each retry doubles the pause before the next.
  bool IsDue() {
    if (++waited_ < pause_) return false;
    waited_ = 0;
    pause_ = std::min(2 * pause_, longest_);
    return true;
  }

  // Returns to the shortest pause.
  void Reset() { *this = Backoff(shortest_, longest_); }

 private:
  int shortest_;
  int longest_;
  int pause_;
  int waited_ = 0;
};

}  // namespace core
