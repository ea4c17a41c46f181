#include "changes/clients/groups.h"

#include "base/text/text.h"
#include "store/clients/groups.h"
#include "store/traffic/group_totals.h"

namespace changes {
namespace {

constexpr ErrorKind MembersChanged;

}  // namespace

template <class Body>
auto Groups::change(const Body& body) {
  return ChangingClients(hooks_, [&] { return writer_.Run(body); });
}

// Locking all clients would be simpler, but then a long operation on others would hold up every change.
Result<std::int64_t> Groups::changeMembers(const std::string& group,
                                           const std::function<Result<std::int64_t>(store::Write&)>& body) {
  while (true) {
    const auto members = TRY(store::EmailsByGroup(database_, group));
    const auto turn = locks_.LockClients(members);
    auto changed = change([&](store::Write& write) -> Result<std::int64_t> {
      if (TRY(store::EmailsByGroup(write, group)) != members)
        return FailAs(MembersChanged, "the group has other members now");
      return body(write);
    });
    if (changed || !changed.error().Is(MembersChanged)) return changed;
  }
}

Result<void> Groups::CreateGroup(const std::string& name) {
  return change([&](store::Write& write) { return store::CreateGroup(write, name); });
}

Result<std::int64_t> Groups::RenameGroup(const std::string& old, const std::string& name) {
  return changeMembers(old, [&](store::Write& write) { return store::RenameGroup(write, old, name); });
}

Result<std::int64_t> Groups::DeleteGroup(const std::string& name) {
  return changeMembers(name, [&](store::Write& write) { return store::DeleteGroup(write, name); });
}

Result<void> Groups::ResetGroupTraffic(const std::string& name) {
  hooks_.BookTraffic();
  return change([&](store::Write& write) -> Result<void> {
    TRY(store::CheckGroup(write, name));
    return store::ResetGroupTraffic(write, name);
  });
}

Result<std::int64_t> Groups::AddToGroup(const std::vector<std::string>& emails, const std::string& group) {
  if (Trim(group).empty()) return FailAt({"group", "required"}, "group name is required\n");
  const auto turn = locks_.LockClients(emails);
  return change([&](store::Write& write) { return store::AddToGroup(write, emails, group); });
}

Result<std::int64_t> Groups::RemoveFromGroup(const std::vector<std::string>& emails) {
  const auto turn = locks_.LockClients(emails);
  return change([&](store::Write& write) { return store::RemoveFromGroup(write, emails); });
}

}  // namespace changes
