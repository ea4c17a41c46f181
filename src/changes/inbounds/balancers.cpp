#include "changes/inbounds/balancers.h"

#include "model/inbounds/balancers.h"
#include "store/inbounds/balancers.h"

namespace changes {

Result<SubBalancer> SubBalancers::Create(const SubBalancer& balancer) {
  const SubBalancer valid = TRY(ValidateSubBalancer(balancer));
  return writer_.Run([&](store::Write& write) { return store::InsertSubBalancer(write, valid); });
}

Result<SubBalancer> SubBalancers::Update(std::int64_t id, const SubBalancer& balancer,
                                         std::optional<bool> enabled) {
  SubBalancer valid = TRY(ValidateSubBalancer(balancer));
  return writer_.Run([&](store::Write& write) -> Result<SubBalancer> {
    const SubBalancer stored = TRY(store::GetSubBalancer(write, id));
    valid.Id = id;
    valid.CreatedAt = stored.CreatedAt;
    valid.Enabled = enabled.value_or(stored.Enabled);
    return store::SaveSubBalancer(write, valid);
  });
}

Result<void> SubBalancers::Delete(std::int64_t id) {
  return writer_.Run([&](store::Write& write) { return store::DeleteSubBalancer(write, id); });
}

}  // namespace changes
