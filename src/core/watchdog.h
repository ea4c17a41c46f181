// The job that restarts the core after it has exited unexpectedly. Run it every second.
#pragma once

#include "base/logger.h"
#include "core/backoff.h"
#include "core/service.h"

namespace core {

class CheckXrayRunningJob {
 public:
  explicit CheckXrayRunningJob(XrayService& xray) : xray_(xray) {}

  // Restarts the core when it is found down twice in a row; the first time, a restart may just be in
  // progress. Waits twice as long after each restart, until the core has stayed up for a while.
  void Run() {
    if (xray_.DidXrayCrash()) return missed();
    restarts_.Postpone();
    if (upFor_ < steadyAfter) ++upFor_;
    else restarts_.Reset();
  }

 private:
  static constexpr int longestPause = 120;
  static constexpr int steadyAfter = 30;

  void missed() {
    upFor_ = 0;
    if (!restarts_.IsDue()) return;
    if (const auto done = xray_.RestartXray(Force::No); !done)
      logger::Error("Restart xray failed: {}", done.error().Text);
  }

  XrayService& xray_;
  Backoff restarts_{2, longestPause};
  int upFor_ = 0;
};

}  // namespace core
