// Gives the WARP outbound another address every few days, as the settings say.
#pragma once

#include "outbounds/vpn/warp.h"

namespace outbounds {

class WarpRotation {
 public:
  // `updateCore` is called after a change, so that the core gets the new outbound.
  WarpRotation(store::Settings& settings, WarpService& warp, std::function<void()> updateCore, Clock now)
      : settings_(settings), warp_(warp), updateCore_(std::move(updateCore)), now_(std::move(now)) {}

  // Changes the address if that is due; call it every hour. After a failure the next call tries again.
  void Run(const Context& context);

  // Changes the address now, and counts the days from now on. Returns what WarpService::ChangeWarpIP does.
  Result<std::string> ChangeNow(const Context& context);

  // Sets after how many days, counted from now on, the address changes; 0 for never.
  Result<void> SetInterval(std::string_view days);

 private:
  Result<void> countFromNow();

  store::Settings& settings_;
  WarpService& warp_;
  const std::function<void()> updateCore_;
  const Clock now_;
};

}  // namespace outbounds
