/*
 * Keeps a group's name in step in two places: the group_name column of clients and the "group"
 * value in the entries of inbound settings. A change first works out which emails it concerns,
 * then updates the directory in one statement, then rewrites the entries inbound by inbound.
 * Renaming and deleting find the entries by the old name, adding and removing by email. The row in
 * client_groups is handled apart from the members, which lets a group exist without any.
 */
#include "store/clients/groups.h"

#include <unordered_set>

#include "base/text/text.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/clients/dates.h"
#include "model/clients/rows.h"
#include "store/directory/commit.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/limits.h"

namespace store {
namespace {

// Sets the group, "" for none, in those entries of the inbounds that `isMember` selects.
Result<void> regroupSettings(Write& write, const std::vector<std::int64_t>& inboundIds,
                             const std::string& group,
                             const std::function<bool(const json::object&)>& isMember) {
  for (const std::int64_t id : inboundIds) {
    // A failed lookup ends the whole operation with its error, whereas settings that don't parse
    // merely skip their inbound.
    Inbound inbound = TRY(GetInbound(write, id));
    auto settings = SettingsDocument::Parse(inbound.Settings.Text);
    if (!settings) continue;
    // The callback tells whether it changed the entry. One that has the group already returns
    // false and so keeps its earlier date, and an inbound without any change is neither stored nor
    // marked.
    const bool changed = settings->ChangeClients([&](json::object& client) {
      if (!isMember(client) || FindText(client, "group") == group) return false;
      // An entry without a group has no such key at all, rather than an empty string.
      if (group.empty()) client.erase("group");
      else client["group"] = group;
      // Uses the same write.Now as regroup() does for the directory row, so that both copies of
      // the decision bear the same date.
      DateDecision(client, {"group"}, write.Now);
      return true;
    });
    if (!changed) continue;
    TRY(CommitInboundClientSettings(write, inbound, *settings));
    TRY(MarkNodeDirty(write, inbound.NodeID));
  }
  return {};
}

// The join with inbounds drops attachments to inbounds that no longer exist, for which GetInbound
// in regroupSettings would have nothing to load.
Result<std::vector<std::int64_t>> inboundsOf(Write& write, const std::vector<std::string>& emails) {
  return write.Query<std::int64_t>(
      "SELECT DISTINCT inbound_id FROM client_inbounds JOIN clients ON clients.id = client_id "
      "JOIN inbounds ON inbounds.id = inbound_id WHERE " +
          db::In(write, "clients.email") + " ORDER BY inbound_id",
      db::List(emails));
}

// Returns the statement that moves clients into a group. Binds its name, and what is to follow.
std::string regroup(const Write& write) {
  // The time is formatted into the text and not bound, so the new group name stays the first
  // placeholder and the values of the appended condition come after it.
  const std::string now = std::to_string(write.Now);
  return fmt::format("UPDATE clients SET group_name = ?, {} WHERE ",
                     DatingValues(write, now, fmt::format("' group={}'", now)));
}

// Moves the members of a group into another, "" for none.
Result<std::int64_t> replaceGroupValue(Write& write, const std::string& old, const std::string& name) {
  // Read before the update, as afterwards nobody can be found under the old name. The emails then
  // lead to the inbounds.
  const std::vector<std::string> emails = TRY(EmailsByGroup(write, old));
  if (emails.empty()) return 0;
  TRY(write.Execute(regroup(write) + "group_name = ?", name, old));
  // Entries are matched by their own group, not by email, so one that already names a different
  // group is left as it is. Trimming also catches an entry that says " vip " for "vip".
  TRY(regroupSettings(write, TRY(inboundsOf(write, emails)), name,
                      [&](const json::object& client) { return Trim(FindText(client, "group")) == old; }));
  return static_cast<std::int64_t>(emails.size());
}

// The key names the offending input in the error, so that RenameGroup can tell its two names
// apart.
Result<std::string> required(const std::string& name, const char* key, const char* what) {
  std::string trimmed = Trim(name);
  if (trimmed.empty()) return FailAt({key, "required"}, "{} is required\n", what);
  return trimmed;
}

}  // namespace

Result<std::vector<std::string>> EmailsByGroup(db::Handle& handle, const std::string& name) {
  const std::string group = Trim(name);
  // A blank name stands for no group and yields an empty list, not the clients without a group.
  if (group.empty()) return {};
  return handle.Query<std::string>("SELECT email FROM clients WHERE group_name = ? ORDER BY email", group);
}

Result<void> CheckGroup(db::Handle& handle, const std::string& name) {
  const std::string group = TRY(required(name, "name", "group name"));
  const auto rows = TRY(db::Find<ClientGroup>(handle, "WHERE name = ?", group));
  // Members are looked up only if there is no row, since either of them is enough for the group to
  // exist.
  if (rows.empty() && TRY(EmailsByGroup(handle, group)).empty())
    return FailAs(db::NotFound, "group not found\n");
  return {};
}

Result<void> CreateGroup(Write& write, const std::string& name) {
  const std::string group = TRY(required(name, "name", "group name"));
  // On a conflict nothing is inserted and the id is 0, which is reported as a taken name. A group
  // that exists through its members alone has no row to conflict with, so this gives it one.
  const std::int64_t id =
      TRY(db::Insert(write, ClientGroup{.Name = group, .CreatedAt = write.Now, .UpdatedAt = write.Now},
                     "ON CONFLICT DO NOTHING"));
  if (!id) return FailAt({"name", "taken"}, "group already exists\n");
  return {};
}

Result<std::int64_t> RenameGroup(Write& write, const std::string& old, const std::string& name) {
  const std::string from = TRY(required(old, "oldName", "old group name"));
  const std::string to = TRY(required(name, "newName", "new group name"));
  if (from == to) return 0;
  // The result is kept instead of being returned at once, so that a unique violation can be told
  // as a taken name. Another error comes out at TRY(renamed) below, if the step between hasn't
  // failed before.
  const auto renamed =
      write.Execute("UPDATE client_groups SET name = ?, updated_at = ? WHERE name = ?", to, write.Now, from);
  if (!renamed && renamed.error().Is(db::UniqueViolation))
    return FailAt({"newName", "taken"}, "group already exists\n");
  // If the new name has members but the two names don't both have a row, the groups merge. With 3
  // members in the old one and 2 in the new one, 3 is returned and the new group ends up with 5.
  const std::int64_t members = TRY(replaceGroupValue(write, from, to));
  // Zero rows alone is no failure, because the group may have existed through its members, and
  // zero members is none either, because it may have been an empty group with a row.
  if (TRY(renamed) == 0 && members == 0) return FailAs(db::NotFound, "group not found\n");
  return members;
}

// A name that nobody uses is not an error here: nothing is deleted and 0 is returned.
Result<std::int64_t> DeleteGroup(Write& write, const std::string& name) {
  const std::string group = TRY(required(name, "name", "group name"));
  TRY(write.Execute("DELETE FROM client_groups WHERE name = ?", group));
  return replaceGroupValue(write, group, "");
}

// For example, to move a from "x", b from "y" and c from no group into "y": `moving` is a and c,
// `left` is "x", and the result is 2.
Result<std::int64_t> AddToGroup(Write& write, const std::vector<std::string>& emails,
                                const std::string& group) {
  const std::string name = Trim(group);
  if (emails.empty()) return 0;
  // Done before looking for clients to move, so the group gets its row even if none of the emails
  // is known. The conflict clause covers a group that has a row but no members.
  if (!name.empty() && TRY(EmailsByGroup(write, name)).empty())
    TRY(db::Insert(write, ClientGroup{.Name = name, .CreatedAt = write.Now, .UpdatedAt = write.Now},
                   "ON CONFLICT DO NOTHING"));
  // COALESCE makes a null group equal to "", as a comparison with null would leave those clients
  // out.
  const auto moving = TRY(write.Query<std::string>(
      "SELECT email FROM clients WHERE COALESCE(group_name, '') <> ? AND " + db::In(write, "email"), name,
      db::List(emails)));
  if (moving.empty()) return 0;
  // The groups being left must be collected before the update overwrites their names.
  const auto left = TRY(write.QueryAs<std::set<std::string>>(
      "SELECT DISTINCT group_name FROM clients WHERE group_name <> '' AND " + db::In(write, "email"),
      db::List(moving)));
  TRY(write.Execute(regroup(write) + db::In(write, "email"), name, db::List(moving)));
  TRY(AdjustGroupBaselinesForLeftMembers(write, left));
  const std::unordered_set<std::string> members(moving.begin(), moving.end());
  // Selected by email, because these entries may name different old groups or none.
  TRY(regroupSettings(write, TRY(inboundsOf(write, moving)), name, [&](const json::object& client) {
    return members.contains(std::string(EmailOf(client)));
  }));
  return static_cast<std::int64_t>(moving.size());
}

// With an empty name AddToGroup creates no group and picks just the clients that have one.
Result<std::int64_t> RemoveFromGroup(Write& write, const std::vector<std::string>& emails) {
  return AddToGroup(write, emails, "");
}

}  // namespace store
