// Changes of groups of clients. Each is one write, so a failure changes nothing.
//
// Names are trimmed, and an empty one is refused. The operations notify the pages themselves.
// Thread-safe.
#pragma once

#include "changes/hooks.h"
#include "changes/locks.h"
#include "store/writer.h"

namespace changes {

class Groups {
 public:
  Groups(db::Database& database, store::Writer& writer, ClientLocks& locks, Hooks hooks)
      : database_(database), writer_(writer), locks_(locks), hooks_(std::move(hooks)) {}

  Result<void> CreateGroup(const std::string& name);

  // Returns the number of its members.
  Result<std::int64_t> RenameGroup(const std::string& old, const std::string& name);

  // Deletes the group, whose members stay. Returns their number.
  Result<std::int64_t> DeleteGroup(const std::string& name);

  // The group's traffic starts at zero; the counters of its members stay. Fails with db::NotFound if there is
  // no such group.
  Result<void> ResetGroupTraffic(const std::string& name);

  // Creates the group if needed. Returns how many of the clients were not in it before.
  Result<std::int64_t> AddToGroup(const std::vector<std::string>& emails, const std::string& group);

  // Returns how many of the clients had a group.
  Result<std::int64_t> RemoveFromGroup(const std::vector<std::string>& emails);

 private:
  // Runs the body as one write and notifies the pages.
  template <class Body>
  auto change(const Body& body);

  // Like `change`, while the locks of the group's members are held.
  Result<std::int64_t> changeMembers(const std::string& group,
                                     const std::function<Result<std::int64_t>(store::Write&)>& body);

  db::Database& database_;
  store::Writer& writer_;
  ClientLocks& locks_;
  const Hooks hooks_;
};

}  // namespace changes
