// Gives the WARP outbound another address every few days, as the settings say.
#pragma once

#include "outbounds/vpn/warp.h"

namespace outbounds {

class WarpRotation {
 public:
  // `restartCore` is called after a change, for which the core must restart.
  WarpRotation(store::Settings& settings, WarpService& warp, std::function<void()> restartCore,
               Clock now = SystemClock)
      : settings_(settings), warp_(warp), restartCore_(std::move(restartCore)), now_(std::move(now)) {}

  // Changes the address if that is due; call it every hour. After a failure the next call tries again.
  void Run(const Context& context);

 private:
  store::Settings& settings_;
  WarpService& warp_;
  const std::function<void()> restartCore_;
  const Clock now_;
};

}  // namespace outbounds
