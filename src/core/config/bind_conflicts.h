// Detects inbounds that can't bind their socket, because another inbound or another program has it. One such
// inbound keeps the whole core from starting. The same is true for the other addresses on which the core
// listens, "api.listen" and "metrics.listen".
#pragma once

#include "core/config/document.h"
#include "net/io/endpoint.h"

namespace core {

// Stands for the metrics page in place of an inbound's tag.
inline constexpr const char* MetricsListener = "metrics.listen";

struct BindConflict {
  std::string TagA;  // in the order of the configuration
  std::string TagB;
  std::string Listen;  // "" for every address
  std::string ListenB;
  std::int64_t Port = 0;
  unsigned Shared = 0;  // the transports that both use, see model/ports.h

  std::string Text() const;
};

// Returns every pair of inbounds that collide, sorted by port and then by tags. "metrics.listen" and
// "api.listen" count as inbounds with these tags, and come first in a pair.
std::vector<BindConflict> RawBindConflicts(const Config& config);

// Like RawBindConflicts, but omits the conflicts that `running` already has on the same addresses, port and
// transports, even under other tags. `running` is null if no core is running.
std::vector<BindConflict> BindConflicts(const Config& next, const Config* running);

// Binds the inbound's address for a moment. Fails if another program has the port, or if the address doesn't
// belong to this machine; any other problem passes. A running core doesn't interfere, because it uses
// SO_REUSEPORT.
Result<void> TryBind(const InboundConfig& inbound);

// Whether this process has the right to bind the inbound's port. The core may have more rights, or fewer.
bool MayBind(const InboundConfig& inbound);

// Returns the address of an inbound of XHTTP over HTTP/3 if there is a UDP socket on it, or nullopt.
std::optional<net::Endpoint> FindHttp3Socket(const InboundConfig& inbound);

// Like TryBind, for the metrics page. Passes if `running` has it on the same port, as the core doesn't share
// that one. Also fails if the core can't read the address.
Result<void> TryBindMetrics(const Config& next, const Config& running);

// Like TryBind, for "api.listen". Also fails if the core can't read the address.
Result<void> TryBindApi(const Config& config);

}  // namespace core
