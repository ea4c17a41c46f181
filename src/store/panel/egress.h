// Finds the proxy for the panel's own requests: a bridge in the core, if the operator has chosen an outbound
// for them.
#pragma once

#include <functional>
#include <map>

#include "base/threads/guarded.h"
#include "store/panel/settings.h"

namespace store {

class Egress {
 public:
  // Returns the port of the running core's inbound with this tag, 0 if it has none, or nullopt if no core
  // runs.
  using InboundPort = std::function<std::optional<std::int64_t>(const std::string& tag)>;

  Egress(const Settings& settings, InboundPort portOf) : settings_(settings), portOf_(std::move(portOf)) {}

  // Returns "socks5://127.0.0.1:PORT", or "" for a direct connection. If an outbound is chosen but its bridge
  // isn't running, returns "" and logs a warning, once until that has changed.
  std::string PanelEgressProxyURL() const;

  // Like PanelEgressProxyURL, for requests to a node that has an outbound of its own.
  std::string NodeEgressProxyURL(std::int64_t nodeId) const;

 private:
  std::string proxyAt(const std::string& tag, const std::string& wanted) const;

  const Settings& settings_;
  const InboundPort portOf_;

  mutable Guarded<std::map<std::string, std::string>> causes_;  // why a bridge isn't used, by tag
};

}  // namespace store
