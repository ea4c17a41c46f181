// The traffic totals of groups. A total is the sum of the members' counters minus the group's baseline, which
// a reset sets to that sum.
#pragma once

#include <set>

#include "base/json/fields.h"
#include "model/clients/client.h"
#include "store/writer.h"

namespace store {

struct GroupSummary {
  std::string Name;
  std::int64_t ClientCount = 0;
  std::int64_t TrafficUsed = 0;  // bytes, Up + Down
  std::int64_t Up = 0;
  std::int64_t Down = 0;

  static std::span<const Field> Fields();
};

// Returns all groups, sorted by their case-folded names.
Result<std::vector<GroupSummary>> ListGroups(db::Handle& handle);

// Sets the group's total to zero. The counters of its members don't change.
Result<void> ResetGroupTraffic(Write& write, const std::string& name);

// Lowers the baselines of the clients' groups by the clients' counters, so that the totals survive. Call it
// before their traffic rows are deleted or zeroed.
Result<void> AdjustGroupBaselinesForRemovedTraffic(Write& write, const std::vector<std::string>& emails);

// Raises the baselines of the clients' groups by the clients' counters, so that imported traffic doesn't
// count. Call it after their traffic rows are written.
Result<void> AdjustGroupBaselinesForRestoredTraffic(Write& write, const std::vector<std::string>& emails);

// Raises the baselines of the groups that new clients join by the counters that deleted clients with their
// emails left behind, so that those don't count twice. Call it before the clients enter the directory.
Result<void> AdjustGroupBaselinesForKeptTraffic(Write& write, const std::vector<Client>& clients);

// Lowers the baselines of these groups to what their members have used. Call it after members have left: a
// baseline that counts them, too, would hide what the others use.
Result<void> AdjustGroupBaselinesForLeftMembers(Write& write, const std::set<std::string>& groups);

}  // namespace store
