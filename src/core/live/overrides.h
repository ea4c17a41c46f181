// Remembers which balancers the operator forced to one outbound. A balancer that was changed has no override
// in the core, so they must be sent again.
//
// The overrides last for one run of the core. Not thread-safe.
#pragma once

#include <map>

#include "core/config/document.h"
#include "core/live/router.h"

namespace core {

class BalancerOverrides {
 public:
  // Sends an override to the core and remembers it. `target` is an outbound or another balancer; "" clears
  // the override. Fails if `running` has no such target.
  Result<void> Set(CoreApi& api, const Router& router, const Config& running, const std::string& balancer,
                   const std::string& target);

  // Sends the overrides again after `loaded` was applied. Drops those whose balancer or target no longer
  // exists. Failures are logged.
  void Reapply(CoreApi& api, const Router& router, const Config& loaded);

  void Clear() { targets_.clear(); }

 private:
  std::map<std::string, std::string> targets_;  // by balancer; as given to Set, not resolved
};

}  // namespace core
