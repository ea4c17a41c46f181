// The rows of hosts, read and written as the groups that the operator manages.
//
// A row without a group id is listed as a group of its own (see HostGroupKey), but can't be reached by that
// key.
#pragma once

#include "model/inbounds/host_groups.h"
#include "store/writer.h"

namespace store {

Result<std::vector<HostGroup>> GetHostGroups(db::Handle& handle);

// Returns all rows, ordered by sort order and id.
Result<std::vector<Host>> GetRawHosts(db::Handle& handle);

// Returns the groups that include the inbound, each with all of its inbounds.
Result<std::vector<HostGroup>> GetHostGroupsByInbound(db::Handle& handle, std::int64_t inboundId);

// Fails if no row has this group id.
Result<HostGroup> GetHostGroup(db::Handle& handle, const std::string& groupId);

// Returns the distinct tags of all hosts, sorted.
Result<std::vector<std::string>> GetAllHostTags(db::Handle& handle);

// Returns the rows with their ids and times. Fails if one of their inbounds doesn't exist.
Result<std::vector<Host>> InsertHosts(Write& write, std::vector<Host> rows);

// Makes `rows` the rows of the group and returns them with their ids; see TakeOverHostIds. Fails if the group
// or one of the inbounds doesn't exist.
Result<std::vector<Host>> ReplaceHostGroup(Write& write, const std::string& groupId, std::vector<Host> rows);

// Ignores ids without rows.
Result<void> SetHostGroupsEnable(Write& write, const std::vector<std::string>& groupIds, bool enable);

// Ignores ids without rows. Leaves a tombstone for each row.
Result<void> DeleteHostGroups(Write& write, const std::vector<std::string>& groupIds);

// Numbers the groups from 0: these first, then the others in their present order. The ids must be distinct.
// Fails if one names no group.
Result<void> ReorderHostGroups(Write& write, std::vector<std::string> groupIds);

}  // namespace store
