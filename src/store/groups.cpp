/*
 * Keeps the groups of clients, which are stored in up to three places: the group_name of a
 * client's row, the "group" of his entries in the settings of inbounds, and a row in
 * client_groups, which a group may lack. Changes of membership go to the clients' rows first, and
 * then through regroupSettings to the inbounds concerned. The traffic of a group is the sum of its
 * clients' counters less the baselines in its row, so a reset moves the baselines and leaves the
 * counters alone.
 */
#include "store/groups.h"

#include "base/text.h"
#include "base/unicode.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/client_group.h"
#include "store/client_lookups.h"
#include "store/client_settings.h"
#include "store/node_marks.h"

namespace store {
namespace {

// Adds to the baselines that the row has: 100 shifted by -30 gives 70. The table's name is needed,
// since a bare reset_up could also mean the one of `excluded`.
constexpr const char* shifted =
    "reset_up = client_groups.reset_up + excluded.reset_up, "
    "reset_down = client_groups.reset_down + excluded.reset_down";
// For a reset. The new sums contain all traffic so far, so adding the old baselines would subtract
// that part twice.
constexpr const char* replaced = "reset_up = excluded.reset_up, reset_down = excluded.reset_down";

// A group without a row gets one.
Result<void> writeBaselines(Write& write, const std::string& name, std::int64_t up, std::int64_t down,
                            const char* how) {
  // A row that exists keeps its creation time. A new one takes the baselines as given, and these
  // may be negative.
  const ClientGroup group{
      .Name = name, .ResetUp = up, .ResetDown = down, .CreatedAt = write.Now, .UpdatedAt = write.Now};
  TRY(db::Insert(write, group,
                 fmt::format("ON CONFLICT(name) DO UPDATE SET {}, updated_at = excluded.updated_at", how)));
  return {};
}

// Shifts the baselines by the counters of these clients, so that the traffic of their groups looks
// the same without them or with them again. If a client with 30 leaves a group with a sum of 100
// and a baseline of 0, the baseline becomes -30, and 70 + 30 is still 100. The counters and group
// names are read from the database, so they must be there at the time of the call.
Result<void> shiftGroupBaselines(Write& write, const std::vector<std::string>& emails, std::int64_t sign) {
  if (emails.empty()) return {};
  for (const auto& [name, up, down] : TRY((write.Query<std::string, std::int64_t, std::int64_t>(
           "SELECT group_name, SUM(up), SUM(down) FROM clients JOIN client_traffics ON "
           "client_traffics.email = clients.email WHERE group_name <> '' AND " +
               db::In(write, "clients.email") + " GROUP BY group_name",
           db::List(emails)))))
    if (up || down) TRY(writeBaselines(write, name, sign * up, sign * down, shifted));
  return {};
}

// Sets the group of members, "" for none, in the settings of inbounds.
Result<void> regroupSettings(Write& write, const std::vector<std::int64_t>& inboundIds,
                             const std::string& group,
                             const std::function<bool(const json::object&)>& isMember) {
  for (const std::int64_t id : inboundIds) {
    Inbound inbound = TRY(GetInbound(write, id));
    auto settings = SettingsDocument::Parse(inbound.Settings.Text);
    // Settings that can't be parsed stay as they are, and don't fail the change for the other
    // inbounds.
    if (!settings) continue;
    const bool changed = settings->ChangeClients([&](json::object& client) {
      // A client who has the group already counts as unchanged. If that holds for all members, the
      // inbound isn't written and its node isn't marked.
      if (!isMember(client) || FindText(client, "group") == group) return false;
      if (group.empty()) client.erase("group");
      else client["group"] = group;
      return true;
    });
    if (!changed) continue;
    TRY(CommitInboundClientSettings(write, inbound, *settings));
    TRY(MarkNodeDirty(write, inbound.NodeID));
  }
  return {};
}

// Names an inbound once even if several of the clients use it, so that it is rewritten once. The
// join with inbounds leaves out links to inbounds that are gone.
Result<std::vector<std::int64_t>> inboundsOf(Write& write, const std::vector<std::string>& emails) {
  return write.Query<std::int64_t>(
      "SELECT DISTINCT inbound_id FROM client_inbounds JOIN clients ON clients.id = client_id JOIN inbounds "
      "ON "
      "inbounds.id = inbound_id WHERE " +
          db::In(write, "clients.email") + " ORDER BY inbound_id",
      db::List(emails));
}

// Serves both renaming and deleting, which is a change to the empty name. Returns the number of
// clients that were in the old group.
Result<std::int64_t> replaceGroupValue(Write& write, const std::string& old, const std::string& name) {
  // Deleting drops the baselines with the row, renaming keeps them. Names are unique in
  // client_groups, so if both the old and the new group have a row, renaming fails here, before
  // any client is changed.
  if (name.empty()) TRY(write.Execute("DELETE FROM client_groups WHERE name = ?", old));
  else
    TRY(write.Execute("UPDATE client_groups SET name = ?, updated_at = ? WHERE name = ?", name, write.Now,
                      old));
  // This must come before the update of the clients, after which the old name finds nobody.
  const std::vector<std::string> emails = TRY(EmailsByGroup(write, old));
  if (emails.empty()) return 0;
  TRY(write.Execute("UPDATE clients SET group_name = ? WHERE group_name = ?", name, old));
  // Entries are picked by the old name in the settings and not by email, so an entry that names
  // another group there keeps it.
  TRY(regroupSettings(write, TRY(inboundsOf(write, emails)), name,
                      [&](const json::object& client) { return FindText(client, "group") == old; }));
  return static_cast<std::int64_t>(emails.size());
}

Result<std::string> required(const std::string& name, const char* what) {
  std::string trimmed = Trim(name);
  if (trimmed.empty()) return Fail("{} is required\n", what);
  return trimmed;
}

}  // namespace

std::span<const Field> GroupSummary::Fields() {
  static constexpr Field fields[] = {
      Key<&GroupSummary::Name>("name"),
      Key<&GroupSummary::ClientCount>("clientCount"),
      Key<&GroupSummary::TrafficUsed>("trafficUsed"),
      Key<&GroupSummary::Up>("up"),
      Key<&GroupSummary::Down>("down"),
  };
  return fields;
}

// Merges two sources by name: groups that clients name, and those that have a row. Thus a group
// without clients is listed too, and so is one that never got a row.
Result<std::vector<GroupSummary>> ListGroups(db::Handle& handle) {
  std::map<std::string, GroupSummary> groups;
  // The LEFT JOIN counts clients without a traffic row as well. If no client of a group has one,
  // the sums are null and become 0.
  for (const auto& [name, clients, up, down] :
       TRY((handle.Query<std::string, std::int64_t, std::int64_t, std::int64_t>(
           "SELECT group_name, COUNT(*), COALESCE(SUM(up), 0), COALESCE(SUM(down), 0) FROM clients LEFT JOIN "
           "client_traffics ON client_traffics.email = clients.email WHERE group_name <> '' GROUP BY "
           "group_name"))))
    groups[name] = {.ClientCount = clients, .Up = up, .Down = down};
  for (const ClientGroup& row : TRY(db::Find<ClientGroup>(handle, ""))) {
    groups[row.Name].Up -= row.ResetUp;
    groups[row.Name].Down -= row.ResetDown;
  }
  std::vector<GroupSummary> list;
  for (auto& [name, group] : groups) {
    group.Name = name;
    // The baselines can exceed the counters, for instance if the group has lost its clients: 0
    // less 80 is shown as 0. TrafficUsed is added up after this, so it always matches the two.
    group.Up = std::max<std::int64_t>(group.Up, 0);
    group.Down = std::max<std::int64_t>(group.Down, 0);
    group.TrafficUsed = group.Up + group.Down;
    list.push_back(group);
  }
  // Case is ignored. Names that differ in nothing else stay in the order of the map, so the list
  // is the same each time.
  std::ranges::stable_sort(list, {}, [](const GroupSummary& group) { return LowerUnicode(group.Name); });
  return list;
}

// A blank name returns nobody, not the clients without a group.
Result<std::vector<std::string>> EmailsByGroup(db::Handle& handle, const std::string& name) {
  const std::string group = Trim(name);
  if (group.empty()) return {};
  return handle.Query<std::string>("SELECT email FROM clients WHERE group_name = ? ORDER BY email", group);
}

Result<void> CreateGroup(Write& write, const std::string& name) {
  const std::string group = TRY(required(name, "group name"));
  const std::int64_t id =
      TRY(db::Insert(write, ClientGroup{.Name = group, .CreatedAt = write.Now, .UpdatedAt = write.Now},
                     "ON CONFLICT DO NOTHING"));
  // The insert gives 0 if a row with this name made it do nothing. Only rows count here: a group
  // that merely clients name can still be created, and gets its row this way.
  if (!id) return Fail("group already exists\n");
  return {};
}

// Makes the current sums the baselines. With a sum of 500 and a baseline of 200 the group showed
// 300, and with 500 it shows 0.
Result<void> ResetGroupTraffic(Write& write, const std::string& name) {
  const std::string group = TRY(required(name, "group name"));
  const auto sums = TRY((write.Query<std::int64_t, std::int64_t>(
      "SELECT COALESCE(SUM(up), 0), COALESCE(SUM(down), 0) FROM client_traffics WHERE email IN "
      "(SELECT email FROM clients WHERE group_name = ?)",
      group)));
  // Sums without GROUP BY give one row even if no client matches, so there is a first one.
  const auto [up, down] = sums.at(0);
  return writeBaselines(write, group, up, down, replaced);
}

Result<std::int64_t> RenameGroup(Write& write, const std::string& old, const std::string& name) {
  const std::string from = TRY(required(old, "old group name"));
  const std::string to = TRY(required(name, "new group name"));
  if (from == to) return 0;
  return replaceGroupValue(write, from, to);
}

Result<std::int64_t> DeleteGroup(Write& write, const std::string& name) {
  return replaceGroupValue(write, TRY(required(name, "group name")), "");
}

// An empty group takes the clients out of theirs. Returns how many were moved, without those who
// were in the group already.
Result<std::int64_t> AddToGroup(Write& write, const std::vector<std::string>& emails,
                                const std::string& group) {
  const std::string name = Trim(group);
  if (emails.empty()) return 0;
  // The group may have a row although it has no clients, and the conflict clause then leaves that
  // row and its baselines alone.
  if (!name.empty() && TRY(EmailsByGroup(write, name)).empty())
    TRY(db::Insert(write, ClientGroup{.Name = name, .CreatedAt = write.Now, .UpdatedAt = write.Now},
                   "ON CONFLICT DO NOTHING"));
  // Without COALESCE a client whose group is null would be left out, since a comparison with null
  // is never true.
  const auto moving = TRY(write.Query<std::string>(
      "SELECT email FROM clients WHERE COALESCE(group_name, '') <> ? AND " + db::In(write, "email"), name,
      db::List(emails)));
  if (moving.empty()) return 0;
  TRY(write.Execute("UPDATE clients SET group_name = ? WHERE " + db::In(write, "email"), name,
                    db::List(moving)));
  const std::unordered_set<std::string> members(moving.begin(), moving.end());
  // The clients may come from different groups, so here their entries are found by email.
  TRY(regroupSettings(write, TRY(inboundsOf(write, moving)), name, [&](const json::object& client) {
    return members.contains(std::string(EmailOf(client)));
  }));
  return static_cast<std::int64_t>(moving.size());
}

Result<std::int64_t> RemoveFromGroup(Write& write, const std::vector<std::string>& emails) {
  return AddToGroup(write, emails, "");
}

// Call it before the traffic rows are deleted.
Result<void> AdjustGroupBaselinesForRemovedTraffic(Write& write, const std::vector<std::string>& emails) {
  return shiftGroupBaselines(write, emails, -1);
}

// Call it once the clients and their traffic rows are back.
Result<void> AdjustGroupBaselinesForRestoredTraffic(Write& write, const std::vector<std::string>& emails) {
  return shiftGroupBaselines(write, emails, 1);
}

}  // namespace store
