/*
 * Runs each change of host groups as a single write through `change`, which invalidates the
 * subscriptions only once that write has succeeded. Groups that are added or updated first have
 * their masks checked and their rows built, so a refused group never gets as far as the writer.
 */
#include "changes/inbounds/hosts.h"

#include <set>

#include "base/random.h"
#include "model/stream/finalmask.h"
#include "store/inbounds/host_groups.h"

namespace changes {
namespace {

// Subscriptions ignore masks that aren't JSON, so those pass.
Result<void> checkMasks(const HostGroup& group) {
  const auto masks = ParseJson(group.FinalMask);
  const auto checked = masks ? CheckSalamanderPasswords(*masks) : Result<void>();
  return checked ? checked : FailAt({"finalMask", "format"}, checked.error());
}

}  // namespace

template <class Body>
auto Hosts::change(const Body& body) {
  auto done = writer_.Run(body);
  if (done) hooks_.InvalidateSubData();
  return done;
}

Result<std::vector<Host>> Hosts::AddHostGroup(const HostGroup& group) {
  TRY(checkMasks(group));
  // The id is settled before the write, because the rows built here carry it.
  const auto rows = BuildHostRows(group.GroupId.empty() ? RandomLowerText(16) : group.GroupId, group);
  return change([&](store::Write& write) { return store::InsertHosts(write, rows); });
}

Result<std::vector<Host>> Hosts::UpdateHostGroup(const std::string& groupId, const HostGroup& group) {
  TRY(checkMasks(group));
  const auto rows = BuildHostRows(groupId, group);
  return change([&](store::Write& write) { return store::ReplaceHostGroup(write, groupId, rows); });
}

Result<void> Hosts::SetHostGroupsEnable(const std::vector<std::string>& groupIds, bool enable) {
  // With nothing to do, this succeeds without a write, and subscriptions aren't invalidated for
  // nothing. The two methods below do the same.
  if (groupIds.empty()) return {};
  return change([&](store::Write& write) { return store::SetHostGroupsEnable(write, groupIds, enable); });
}

Result<void> Hosts::DeleteHostGroups(const std::vector<std::string>& groupIds) {
  if (groupIds.empty()) return {};
  return change([&](store::Write& write) { return store::DeleteHostGroups(write, groupIds); });
}

Result<void> Hosts::ReorderHostGroups(const std::vector<std::string>& groupIds) {
  if (groupIds.empty()) return {};
  // A set drops repeated ids, so a smaller size betrays them: a, b, a makes a set of 2 from a list
  // of 3.
  const std::set<std::string> distinct(groupIds.begin(), groupIds.end());
  if (distinct.size() < groupIds.size() || distinct.contains(""))
    return Fail("host group IDs must be nonempty and unique\n");
  return change([&](store::Write& write) { return store::ReorderHostGroups(write, groupIds); });
}

}  // namespace changes
