// Groups of clients: a name that clients share, with the traffic they used since the group's last reset. A
// group exists while it has a row or a member.
//
// Changes go through the directory and the settings of all inbounds concerned, whose nodes are marked dirty.
#pragma once

#include "store/writer.h"

namespace store {

Result<std::vector<std::string>> EmailsByGroup(db::Handle& handle, const std::string& name);  // sorted

Result<void> CreateGroup(Write& write, const std::string& name);

// These answer the number of clients that changed.
Result<std::int64_t> RenameGroup(Write& write, const std::string& old, const std::string& name);
Result<std::int64_t> DeleteGroup(Write& write, const std::string& name);
Result<std::int64_t> AddToGroup(Write& write, const std::vector<std::string>& emails,
                                const std::string& group);
Result<std::int64_t> RemoveFromGroup(Write& write, const std::vector<std::string>& emails);

}  // namespace store
