// Temporary ways into the outbounds of the running core, for the panel's own requests.
//
//   bridges.With("warp", [](const std::string& proxyUrl) { ... });
#pragma once

#include "core/program/loader.h"
#include "core/run.h"

namespace core {

// Thread-safe.
class OutboundBridges {
 public:
  OutboundBridges(const LatestRun& latest, Loader& loader) : latest_(latest), loader_(loader) {}

  // Opens a bridge to an outbound and calls `work` with its SOCKS URL, or with "" if it can't be opened. The
  // bridge is closed when `work` returns. For the tag of a balancer, it leads to an outbound that the
  // balancer would choose now.
  void With(const std::string& tag, const std::function<void(const std::string& proxyUrl)>& work) const;

 private:
  const LatestRun& latest_;
  Loader& loader_;
};

}  // namespace core
