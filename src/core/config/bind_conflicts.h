// Inbounds that would not get their socket, from each other or from the system: the core does not start with
// them.
#pragma once

#include "core/config/document.h"

namespace core {

struct BindConflict {
  std::string TagA;  // in the order of the configuration
  std::string TagB;
  std::string Listen;  // "" for every address
  std::string ListenB;
  std::int64_t Port = 0;
  unsigned Shared = 0;  // the transports that both use, see model/ports.h

  std::string Text() const;
};

std::vector<BindConflict> RawBindConflicts(const Config& config);  // by port, then tags

// Those that the running core does not live with already, whatever the tags. Null: none runs.
std::vector<BindConflict> BindConflicts(const Config& next, const Config* running);

// Fails when another program has the inbound's port, or its address is none of this machine. A running core
// is not in the way: it shares its ports. What can't be told passes.
Result<void> TryBind(const InboundConfig& inbound);

}  // namespace core
