// Balancers that the operator forced to one outbound. The core forgets them whenever its routing is loaded
// anew, so they are sent again then.
//
// It belongs to one run of the core. The caller keeps its calls apart.
#pragma once

#include <map>

#include "core/api/client.h"
#include "core/config/document.h"

namespace core {

inline constexpr ErrorKind NoSuchOverrideTarget;

class BalancerOverrides {
 public:
  // The target is an outbound or another balancer; "" ends the override.
  Result<void> Set(CoreApi& api, const Config& running, const std::string& balancer,
                   const std::string& target);

  // The configuration is the one now loaded. Forgets what is no longer possible.
  void Reapply(CoreApi& api, const Config& loaded);

  void Clear() { targets_.clear(); }

 private:
  std::map<std::string, std::string> targets_;  // as asked for
};

// The outbound that stands for the target.
Result<std::string> ResolveOverrideTarget(const Config& config, const std::string& target);

}  // namespace core
