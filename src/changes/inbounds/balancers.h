// Changes of the balancers that JSON subscriptions offer. Each is one write. Thread-safe.
#pragma once

#include "model/inbounds/hosts.h"
#include "store/writer.h"

namespace changes {

class SubBalancers {
 public:
  explicit SubBalancers(store::Writer& writer) : writer_(writer) {}

  // Returns the balancer as it was stored; see ValidateSubBalancer.
  Result<SubBalancer> Create(const SubBalancer& balancer);

  // Replaces all that the operator can set, and returns the balancer as it was stored. `balancer.Enabled` is
  // ignored: without `enabled` the stored flag stays. Fails with db::NotFound if there is no such balancer.
  Result<SubBalancer> Update(std::int64_t id, const SubBalancer& balancer, std::optional<bool> enabled);

  Result<void> Delete(std::int64_t id);

 private:
  store::Writer& writer_;
};

}  // namespace changes
