// Through which proxy the panel's own requests go: the core takes them over where the operator says so.
#pragma once

#include <functional>

#include "store/panel/settings.h"

namespace store {

class Egress {
 public:
  // The port of an inbound of the running core, 0 when it has none of that tag. Nothing while no core runs.
  using InboundPort = std::function<std::optional<std::int64_t>(const std::string& tag)>;

  Egress(const Settings& settings, InboundPort portOf) : settings_(settings), portOf_(std::move(portOf)) {}

  // "socks5://127.0.0.1:PORT", or "" for a direct connection.
  std::string PanelEgressProxyURL() const;

  // The same for a node with an outbound of its own.
  std::string NodeEgressProxyURL(std::int64_t nodeId) const;

 private:
  std::string proxyAt(const std::string& tag, const std::string& wanted) const;

  const Settings& settings_;
  const InboundPort portOf_;
};

}  // namespace store
