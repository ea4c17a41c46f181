// Groups of clients. A group is a name that its members share; it exists while it has a member or a row in
// client_groups. Its traffic is in store/traffic/group_totals.h.
//
// A change of membership updates the directory and the members' entries, and marks the nodes of those
// inbounds dirty. Names are trimmed.
#pragma once

#include "store/writer.h"

namespace store {

// Returns the members' emails, sorted.
Result<std::vector<std::string>> EmailsByGroup(db::Handle& handle, const std::string& name);

// Fails with db::NotFound if there is no such group.
Result<void> CheckGroup(db::Handle& handle, const std::string& name);

// Fails if the group has a row already.
Result<void> CreateGroup(Write& write, const std::string& name);

// Returns the number of members. Fails if both names have a row, and with db::NotFound if there is no such
// group.
Result<std::int64_t> RenameGroup(Write& write, const std::string& old, const std::string& name);

// Deletes the group but not its members. Returns their number.
Result<std::int64_t> DeleteGroup(Write& write, const std::string& name);

// Moves the clients into the group, creating it if necessary. Returns the number of clients that changed.
Result<std::int64_t> AddToGroup(Write& write, const std::vector<std::string>& emails,
                                const std::string& group);

// Takes the clients out of their groups. Returns the number of clients that changed.
Result<std::int64_t> RemoveFromGroup(Write& write, const std::vector<std::string>& emails);

}  // namespace store
