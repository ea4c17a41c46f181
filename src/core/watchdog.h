// The job that restarts the core after it has exited unexpectedly. Run it every second.
#pragma once

#include <algorithm>

#include "base/logging/logger.h"
#include "core/service.h"

namespace core {

// Spaces out the retries of a periodic job, in runs of that job. Not thread-safe.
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

class CheckXrayRunningJob {
 public:
  explicit CheckXrayRunningJob(XrayService& xray) : xray_(xray) {}

  // Restarts the core when it is found down twice in a row; the first time, a restart may just be in
  // progress. Each start that fails doubles the pause before the next.
  void Run() {
    if (!xray_.DidXrayCrash()) return starts_.Reset();
    if (!starts_.IsDue()) return;
    const auto started = xray_.RestartXray(Force::No);
    if (!started) return logger::Error("Restart xray failed: {}", started.error().Text);
    starts_.Reset();
    logger::Info("Xray runs again");
  }

 private:
  static constexpr int longestPause = 120;

  XrayService& xray_;
  Backoff starts_{2, longestPause};
};

}  // namespace core
