// Brings a core back that ended by itself: run it every second.
#pragma once

#include "base/logger.h"
#include "core/service.h"

namespace core {

class CheckXrayRunningJob {
 public:
  explicit CheckXrayRunningJob(XrayService& xray) : xray_(xray) {}

  // One miss may be a restart that is under way; the second one in a row restarts.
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
