/*
 * Reads and changes the rows of sub_balancers, with the time of the write as the time of each
 * insert or update.
 */
#include "store/inbounds/balancers.h"

#include "db/record.h"

namespace store {

Result<std::vector<SubBalancer>> ListSubBalancers(db::Handle& handle) {
  return db::Find<SubBalancer>(handle, "ORDER BY sort_order, id");
}

Result<std::vector<SubBalancer>> GetEnabledSubBalancers(db::Handle& handle) {
  return db::Find<SubBalancer>(handle, "WHERE enabled ORDER BY sort_order, id");
}

Result<SubBalancer> GetSubBalancer(db::Handle& handle, std::int64_t id) {
  return db::First<SubBalancer>(handle, "WHERE id = ?", id);
}

Result<SubBalancer> InsertSubBalancer(Write& write, SubBalancer balancer) {
  // An id that the caller has filled in is dropped, and the one from the insert is returned.
  balancer.Id = 0;
  balancer.CreatedAt = balancer.UpdatedAt = write.Now;
  balancer.Id = TRY(db::Insert(write, balancer));
  return balancer;
}

Result<SubBalancer> SaveSubBalancer(Write& write, SubBalancer balancer) {
  // The creation time is saved as given, so pass a balancer that was read before.
  balancer.UpdatedAt = write.Now;
  TRY(db::Save(write, balancer));
  return balancer;
}

Result<void> DeleteSubBalancer(Write& write, std::int64_t id) {
  // The number of deleted rows shows whether the balancer existed, without asking first.
  if (TRY(write.Execute("DELETE FROM sub_balancers WHERE id = ?", id)) == 0)
    return FailAs(db::NotFound, "sub balancer not found\n");
  return {};
}

}  // namespace store
