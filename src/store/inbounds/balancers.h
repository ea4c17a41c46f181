// The rows of subscription balancers. Lists are ordered by sort order, then by id.
#pragma once

#include "model/inbounds/hosts.h"
#include "store/writer.h"

namespace store {

Result<std::vector<SubBalancer>> ListSubBalancers(db::Handle& handle);

// Returns the balancers that subscriptions offer. One whose inbounds were all deleted has no members.
Result<std::vector<SubBalancer>> GetEnabledSubBalancers(db::Handle& handle);

// Fails with db::NotFound if there is no such balancer.
Result<SubBalancer> GetSubBalancer(db::Handle& handle, std::int64_t id);

// Returns the balancer with its id and times.
Result<SubBalancer> InsertSubBalancer(Write& write, SubBalancer balancer);

// Overwrites the row with the balancer's id. Returns the balancer with its new update time.
Result<SubBalancer> SaveSubBalancer(Write& write, SubBalancer balancer);

// Fails if there is no such balancer.
Result<void> DeleteSubBalancer(Write& write, std::int64_t id);

}  // namespace store
