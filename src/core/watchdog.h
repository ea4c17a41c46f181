// The job that restarts the core after it has exited unexpectedly. Run it every second.
#pragma once

#include "base/logging/logger.h"
#include "core/backoff.h"
#include "core/service.h"

namespace core {

class CheckXrayRunningJob {
 public:
  explicit CheckXrayRunningJob(XrayService& xray) : xray_(xray) {}

  // Restarts the core when it is found down twice in a row; the first time, a restart may just be in
  // progress. Each start that fails doubles the pause before the next.
  void Run() {
    if (!xray_.DidXrayCrash()) return starts_.Reset();
    if (!starts_.IsDue()) return;
    const auto started = xray_.RestartXray(Force::No);
    if (started) return starts_.Reset();
    logger::Error("Restart xray failed: {}", started.error().Text);
  }

 private:
  static constexpr int longestPause = 120;

  XrayService& xray_;
  Backoff starts_{2, longestPause};
};

}  // namespace core
