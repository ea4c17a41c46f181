// The traffic of groups: the sum of their members' counters, less a baseline that the last reset stored.
#pragma once

#include "base/fields.h"
#include "store/writer.h"

namespace store {

struct GroupSummary {
  std::string Name;
  std::int64_t ClientCount = 0;
  std::int64_t TrafficUsed = 0;  // bytes
  std::int64_t Up = 0;
  std::int64_t Down = 0;

  static std::span<const Field> Fields();
};
Result<std::vector<GroupSummary>> ListGroups(db::Handle& handle);  // by name, whatever the letter case

Result<void> ResetGroupTraffic(Write& write, const std::string& name);

// Keeps the figures of groups as they are while traffic of members goes or comes. Call the first before rows
// are deleted or zeroed, the second after traffic was added.
Result<void> AdjustGroupBaselinesForRemovedTraffic(Write& write, const std::vector<std::string>& emails);
Result<void> AdjustGroupBaselinesForRestoredTraffic(Write& write, const std::vector<std::string>& emails);

}  // namespace store
