// Inbounds of one configuration that would take the same socket: the core does not start with them.
#pragma once

#include "core/document.h"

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

}  // namespace core
