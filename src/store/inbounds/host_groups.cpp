/*
 * Reads host rows and folds them into groups with GroupHosts, and writes changes of a group back
 * to its rows. Inserting and replacing share one path: the inbounds are checked first, then
 * saveRows overwrites or inserts depending on the id. Rows that go away are buried through
 * hosts.h, so that they leave tombstones.
 */
#include "store/inbounds/host_groups.h"

#include <cassert>
#include <set>

#include "db/expressions.h"
#include "db/record.h"
#include "store/inbounds/hosts.h"
#include "store/inbounds/rows.h"

namespace store {
namespace {

Result<void> validateInboundsExist(db::Handle& handle, const std::vector<Host>& rows) {
  // A group may name an inbound in several rows, so the ids are made distinct before their number
  // is compared with the number of inbounds found.
  std::set<std::int64_t> ids;
  for (const Host& row : rows) ids.insert(row.InboundId);
  if (TRY(FindInboundPlaces(handle, {ids.begin(), ids.end()})).size() < ids.size())
    return FailAt({"inboundIds"}, "inbound not found\n");
  return {};
}

// Overwrites the rows that have an id, and inserts the others.
Result<void> saveRows(Write& write, std::vector<Host>& rows) {
  for (Host& row : rows) {
    row.UpdatedAt = write.Now;
    if (row.Id != 0) {
      TRY(db::Save(write, row));
      continue;
    }
    // Only new rows get a creation time here; a row that has an id is saved with the one it
    // brings.
    row.CreatedAt = write.Now;
    row.Id = TRY(db::Insert(write, row));
  }
  return {};
}

}  // namespace

Result<std::vector<HostGroup>> GetHostGroups(db::Handle& handle) {
  return GroupHosts(TRY(db::Find<Host>(handle, "ORDER BY inbound_id, sort_order, id")));
}

Result<std::vector<Host>> GetRawHosts(db::Handle& handle) {
  return db::Find<Host>(handle, "ORDER BY sort_order, id");
}

Result<std::vector<HostGroup>> GetHostGroupsByInbound(db::Handle& handle, std::int64_t inboundId) {
  // The subquery adds the rows that the same groups have on other inbounds. Without the test for
  // '' one ungrouped row would pull in every other ungrouped row.
  return GroupHosts(TRY(db::Find<Host>(handle,
                                       "WHERE inbound_id = ? OR group_id IN "
                                       "(SELECT group_id FROM hosts WHERE inbound_id = ? AND group_id <> '') "
                                       "ORDER BY sort_order, id",
                                       inboundId, inboundId)));
}

Result<HostGroup> GetHostGroup(db::Handle& handle, const std::string& groupId) {
  const auto rows = TRY(db::Find<Host>(handle, "WHERE group_id = ? ORDER BY sort_order, id", groupId));
  if (rows.empty()) return FailAs(db::NotFound, "host not found\n");
  return GroupHosts(rows).front();
}

Result<std::vector<std::string>> GetAllHostTags(db::Handle& handle) {
  std::set<std::string> tags;
  for (const Host& row : TRY(GetRawHosts(handle))) tags.insert(row.Tags.begin(), row.Tags.end());
  tags.erase("");
  return std::vector(tags.begin(), tags.end());
}

Result<std::vector<Host>> InsertHosts(Write& write, std::vector<Host> rows) {
  TRY(validateInboundsExist(write, rows));
  TRY(saveRows(write, rows));
  return rows;
}

Result<std::vector<Host>> ReplaceHostGroup(Write& write, const std::string& groupId, std::vector<Host> rows) {
  auto stored = TRY(db::Find<Host>(write, "WHERE group_id = ? ORDER BY id", groupId));
  if (stored.empty()) return FailAs(db::NotFound, "host not found\n");
  TRY(validateInboundsExist(write, rows));
  std::vector<HostTombstone> gone;
  // What TakeOverHostIds returns are the stored rows whose ids no new row has taken over. They are
  // buried before the others are saved.
  for (const Host& row : TakeOverHostIds(rows, std::move(stored)))
    gone.push_back({.HostId = row.Id, .InboundId = row.InboundId});
  TRY(BuryHosts(write, gone));
  TRY(saveRows(write, rows));
  return rows;
}

Result<void> SetHostGroupsEnable(Write& write, const std::vector<std::string>& groupIds, bool enable) {
  return write.Execute("UPDATE hosts SET is_disabled = ?, updated_at = ? WHERE " + db::In(write, "group_id"),
                       !enable, write.Now, db::List(groupIds));
}

Result<void> DeleteHostGroups(Write& write, const std::vector<std::string>& groupIds) {
  return DeleteHosts(write, db::In(write, "group_id"), db::List(groupIds));
}

Result<void> ReorderHostGroups(Write& write, std::vector<std::string> groupIds) {
  std::set<std::string> unseen(groupIds.begin(), groupIds.end());
  // With a duplicate, the group would be numbered twice and keep the later place.
  assert(unseen.size() == groupIds.size());
  // Erasing does two jobs: a group that wasn't asked for is appended, and whatever remains in
  // `unseen` has no rows. With groups a, b and c listed in that order, a request for c gives c, a,
  // b and the places 0, 1, 2.
  for (const HostGroup& group : GroupHosts(TRY(db::Find<Host>(write, "ORDER BY id" + db::ForUpdate(write)))))
    if (unseen.erase(group.GroupId) == 0) groupIds.push_back(group.GroupId);
  if (!unseen.empty()) return FailAs(db::NotFound, "host group not found\n");

  std::int64_t place = 0;
  for (const std::string& groupId : groupIds)
    TRY(write.Execute("UPDATE hosts SET sort_order = ?, updated_at = ? WHERE group_id = ?", place++,
                      write.Now, groupId));
  return {};
}

}  // namespace store
