/*
 * Stores balancers after two checks. The balancer's own values are validated before a write
 * begins, and the inbounds it names are looked up inside the write that stores it, so both see the
 * same state. An error from either check is returned before the insert or save is reached.
 */
#include "changes/inbounds/balancers.h"

#include "model/inbounds/hosts.h"
#include "store/inbounds/balancers.h"
#include "store/inbounds/rows.h"

namespace changes {
namespace {

// Inbounds that have been deleted since the balancer was stored may stay.
Result<void> checkInboundsExist(db::Handle& handle, const SubBalancer& balancer, const SubBalancer& stored) {
  const store::InboundPlaces existing = TRY(store::FindInboundPlaces(handle, balancer.InboundIds));
  // With stored ids 3 and 5, of which 5 is deleted by now, a request for 3, 5 and 9 passes on 5
  // but fails on 9 unless that inbound exists. Create passes an empty balancer as stored, so there
  // each id must exist.
  for (const std::int64_t id : balancer.InboundIds)
    if (!existing.contains(id) && std::ranges::count(stored.InboundIds, id) == 0)
      return FailAt({"inboundIds"}, "inbound not found: {}\n", id);
  return {};
}

}  // namespace

Result<SubBalancer> SubBalancers::Create(const SubBalancer& balancer) {
  const SubBalancer valid = TRY(ValidateSubBalancer(balancer));
  return writer_.Run([&](store::Write& write) -> Result<SubBalancer> {
    TRY(checkInboundsExist(write, valid, {}));
    return store::InsertSubBalancer(write, valid);
  });
}

Result<SubBalancer> SubBalancers::Update(std::int64_t id, const SubBalancer& balancer,
                                         std::optional<bool> enabled) {
  SubBalancer valid = TRY(ValidateSubBalancer(balancer));
  return writer_.Run([&](store::Write& write) -> Result<SubBalancer> {
    const SubBalancer stored = TRY(store::GetSubBalancer(write, id));
    TRY(checkInboundsExist(write, valid, stored));
    // These three don't come from the request: they are set after validation and just before
    // saving, so whatever the caller put there is overwritten.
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
