// Groups of clients: a name that clients share, with the traffic they used since the group's last reset. A
// group exists while it has a row or a member.
//
// Changes go through the directory and the settings of all inbounds concerned, whose nodes are marked dirty.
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
Result<std::vector<std::string>> EmailsByGroup(db::Handle& handle, const std::string& name);  // sorted

Result<void> CreateGroup(Write& write, const std::string& name);
Result<void> ResetGroupTraffic(Write& write, const std::string& name);

// These answer the number of clients that changed.
Result<std::int64_t> RenameGroup(Write& write, const std::string& old, const std::string& name);
Result<std::int64_t> DeleteGroup(Write& write, const std::string& name);
Result<std::int64_t> AddToGroup(Write& write, const std::vector<std::string>& emails,
                                const std::string& group);
Result<std::int64_t> RemoveFromGroup(Write& write, const std::vector<std::string>& emails);

// Keeps the figures of groups as they are while traffic of members goes or comes. Call the first before rows
// are deleted or zeroed, the second after traffic was added.
Result<void> AdjustGroupBaselinesForRemovedTraffic(Write& write, const std::vector<std::string>& emails);
Result<void> AdjustGroupBaselinesForRestoredTraffic(Write& write, const std::vector<std::string>& emails);

}  // namespace store
