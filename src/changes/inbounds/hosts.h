// Changes of host groups. Each is one write, so a failure changes nothing, and shows in the next fetch of a
// subscription. Thread-safe.
#pragma once

#include "changes/hooks.h"
#include "model/inbounds/host_groups.h"
#include "store/writer.h"

namespace changes {

class Hosts {
 public:
  Hosts(store::Writer& writer, Hooks hooks) : writer_(writer), hooks_(std::move(hooks)) {}

  // Returns the new rows. Generates an id if the group has none; with the id of a stored group, the rows join
  // that group.
  Result<std::vector<Host>> AddHostGroup(const HostGroup& group);

  // Returns the group's rows, which keep their ids where they can. The id in `group` is ignored.
  Result<std::vector<Host>> UpdateHostGroup(const std::string& groupId, const HostGroup& group);

  // Ignores ids without rows.
  Result<void> SetHostGroupsEnable(const std::vector<std::string>& groupIds, bool enable);

  // Ignores ids without rows.
  Result<void> DeleteHostGroups(const std::vector<std::string>& groupIds);

  // Puts these groups first, in this order; the others follow in theirs.
  Result<void> ReorderHostGroups(const std::vector<std::string>& groupIds);

 private:
  // Runs the body as one write and tells the subscriptions.
  template <class Body>
  auto change(const Body& body);

  store::Writer& writer_;
  const Hooks hooks_;
};

}  // namespace changes
