#include "changes/clients/groups.h"

#include "base/text.h"
#include "store/clients/groups.h"
#include "store/traffic/group_totals.h"

namespace changes {

template <class Body>
auto Groups::change(const Body& body) {
  return ChangingClients(hooks_, [&] { return writer_.Run(body); });
}

Result<void> Groups::CreateGroup(const std::string& name) {
  return change([&](store::Write& write) { return store::CreateGroup(write, name); });
}

Result<std::int64_t> Groups::RenameGroup(const std::string& old, const std::string& name) {
  const auto turn = locks_.LockAllClients();
  const auto clients = change([&](store::Write& write) { return store::RenameGroup(write, old, name); });
  if (clients) hooks_.NeedRestart();
  return clients;
}

Result<std::int64_t> Groups::DeleteGroup(const std::string& name) {
  const auto turn = locks_.LockAllClients();
  const auto clients = change([&](store::Write& write) { return store::DeleteGroup(write, name); });
  if (clients) hooks_.NeedRestart();
  return clients;
}

Result<void> Groups::ResetGroupTraffic(const std::string& name) {
  return change([&](store::Write& write) { return store::ResetGroupTraffic(write, name); });
}

Result<std::int64_t> Groups::AddToGroup(const std::vector<std::string>& emails, const std::string& group) {
  if (Trim(group).empty()) return Fail("group name is required\n");
  const auto turn = locks_.LockClients(emails);
  return change([&](store::Write& write) { return store::AddToGroup(write, emails, group); });
}

Result<std::int64_t> Groups::RemoveFromGroup(const std::vector<std::string>& emails) {
  const auto turn = locks_.LockClients(emails);
  const auto clients = change([&](store::Write& write) { return store::RemoveFromGroup(write, emails); });
  if (clients) hooks_.NeedRestart();
  return clients;
}

}  // namespace changes
