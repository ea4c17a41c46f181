// The job that restarts the core after it has exited unexpectedly. Run it every second.
#pragma once

#include "base/logger.h"
#include "core/service.h"

namespace core {

class CheckXrayRunningJob {
 public:
  explicit CheckXrayRunningJob(XrayService& xray) : xray_(xray) {}

  // Restarts the core when it is found down twice in a row; the first time, a restart may just be in
  // progress.
  void Run() {
    if (!xray_.DidXrayCrash()) misses_ = 0;
    else if (++misses_ > 1) restart();
  }

 private:
  void restart() {
    misses_ = 0;
    if (const auto done = xray_.RestartXray(Force::No); !done)
      logger::Error("Restart xray failed: {}", done.error().Text);
  }

  XrayService& xray_;
  int misses_ = 0;
};

}  // namespace core
