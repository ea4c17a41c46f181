/*
 * Computes the traffic totals of groups and moves their baselines when counters appear, vanish or
 * change hands. sumMembers adds up the members' present counters in the database,
 * shiftGroupBaselines moves baselines by such sums, and setBaselines stores them. The sums are
 * read at the moment of the call, so the Adjust functions depend on running on the right side of
 * the change that they make up for. Stored baselines may be negative; ListGroups cuts negative
 * totals to 0 when it lists them.
 */
#include "store/traffic/group_totals.h"

#include "base/maps.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/clients/rows.h"
#include "model/meanings.h"

namespace store {
namespace {

// A sum of counters may exceed 64 bits, so it saturates at the largest counter.
std::int64_t bounded(__int128 bytes) {
  return static_cast<std::int64_t>(std::clamp<__int128>(bytes, -db::LargestCounter, db::LargestCounter));
}

// The sums of one group, also used as the amounts to shift its baselines by. Shifts ignore Count.
struct Members {
  std::int64_t Count = 0;
  std::int64_t Up = 0;
  std::int64_t Down = 0;
};

// Returns the sums by group name. The upper and lower 32 bits of the counters are summed separately, so that
// the database can't overflow.
template <class... Args>
Result<std::map<std::string, Members>> sumMembers(db::Handle& handle, const std::string& condition,
                                                  const Args&... args) {
  // Joins the two halves of a sum: an upper sum of 3 and a lower sum of 5 give 3 * 4294967296 + 5
  // = 12884901893. A lower sum beyond 32 bits carries over in the addition.
  const auto sumAt = [](const db::Row& row, int column) {
    return bounded((__int128(row.Integer(column)) << 32) + row.Integer(column + 1));
  };
  std::map<std::string, Members> groups;
  // The left join keeps clients without a traffic row, so that they still count as members.
  TRY(
      handle.Run("SELECT group_name, COUNT(*), SUM(up >> 32), SUM(up & 4294967295), SUM(down >> 32), "
                 "SUM(down & 4294967295) FROM clients LEFT JOIN client_traffics ON client_traffics.email = "
                 "clients.email "
                 "WHERE " +
                     condition + " GROUP BY group_name",
                 std::array<db::Value, sizeof...(args)>{db::Borrow(args)...}, [&](const db::Row& row) {
                   groups[std::string(row.Text(0))] = {row.Integer(1), sumAt(row, 2), sumAt(row, 4)};
                 }));
  return groups;
}

// A group without a row gets one.
Result<void> setBaselines(Write& write, const std::string& name, std::int64_t up, std::int64_t down) {
  const ClientGroup group{
      .Name = name, .ResetUp = up, .ResetDown = down, .CreatedAt = write.Now, .UpdatedAt = write.Now};
  return db::Insert(write, group,
                    "ON CONFLICT(name) DO UPDATE SET reset_up = excluded.reset_up, "
                    "reset_down = excluded.reset_down, updated_at = excluded.updated_at");
}

Result<void> shiftGroupBaselines(Write& write, const std::map<std::string, Members>& groups, __int128 sign) {
  for (const auto& [name, members] : groups) {
    // Members that have moved nothing shift nothing, and their group gets no row for it.
    if (!members.Up && !members.Down) continue;
    const auto rows = TRY(db::Find<ClientGroup>(write, "WHERE name = ?", name));
    const ClientGroup group = rows.empty() ? ClientGroup() : rows.front();
    // With counters of 150 and a baseline of 100 the total is 50. If 30 of the counters are about
    // to go, sign -1 makes the baseline 70, and 120 - 70 is 50 again.
    TRY(setBaselines(write, name, bounded(group.ResetUp + sign * members.Up),
                     bounded(group.ResetDown + sign * members.Down)));
  }
  return {};
}

Result<void> shiftGroupBaselines(Write& write, const std::vector<std::string>& emails, __int128 sign) {
  if (emails.empty()) return {};
  // Clients without a group are left out, as there is no baseline to move for them.
  const std::string named = "group_name <> '' AND " + db::In(write, "clients.email");
  return shiftGroupBaselines(write, TRY(sumMembers(write, named, db::List(emails))), sign);
}

}  // namespace

std::span<const Field> GroupSummary::Fields() {
  static constexpr Field fields[] = {
      Key<&GroupSummary::Name>("name"),
      Key<&GroupSummary::ClientCount>("clientCount"),
      Key<&GroupSummary::TrafficUsed>("trafficUsed").Means(InBytes),
      Key<&GroupSummary::Up>("up").Means(InBytes),
      Key<&GroupSummary::Down>("down").Means(InBytes),
  };
  return fields;
}

Result<std::vector<GroupSummary>> ListGroups(db::Handle& handle) {
  auto groups = TRY(sumMembers(handle, "group_name <> ''"));
  for (const ClientGroup& row : TRY(db::Find<ClientGroup>(handle, ""))) {
    // Adds the groups that have a row but no members, so that they are listed with 0 clients.
    Members& members = groups[row.Name];
    members.Up = bounded(__int128(members.Up) - row.ResetUp);
    members.Down = bounded(__int128(members.Down) - row.ResetDown);
  }
  std::vector<GroupSummary> list;
  for (const auto& [name, members] : groups) {
    // A baseline above the sum gives a negative total, which is shown as 0. Each direction is cut
    // by itself, so that one can't reduce the other in TrafficUsed.
    const std::int64_t up = std::max<std::int64_t>(members.Up, 0);
    const std::int64_t down = std::max<std::int64_t>(members.Down, 0);
    list.push_back({name, members.Count, bounded(__int128(up) + down), up, down});
  }
  // The map is ordered by name, and the stable sort keeps that order for names that differ in case
  // alone.
  std::ranges::stable_sort(list, {}, [](const GroupSummary& group) { return LowerUnicode(group.Name); });
  return list;
}

Result<void> ResetGroupTraffic(Write& write, const std::string& name) {
  const std::string group = Trim(name);
  if (group.empty()) return FailAt({"name", "required"}, "group name is required\n");
  // A group without members is missing from the sums; the subscript then gives zeros, which become
  // its baselines.
  const Members members = TRY(sumMembers(write, "group_name = ?", group))[group];
  return setBaselines(write, group, members.Up, members.Down);
}

Result<void> AdjustGroupBaselinesForRemovedTraffic(Write& write, const std::vector<std::string>& emails) {
  return shiftGroupBaselines(write, emails, -1);
}

Result<void> AdjustGroupBaselinesForRestoredTraffic(Write& write, const std::vector<std::string>& emails) {
  return shiftGroupBaselines(write, emails, 1);
}

Result<void> AdjustGroupBaselinesForKeptTraffic(Write& write, const std::vector<Client>& clients) {
  std::unordered_map<std::string, std::string> groupOf;  // by email
  for (const Client& client : clients)
    if (const std::string group = Trim(client.Group); !group.empty()) groupOf.emplace(client.Email, group);
  if (groupOf.empty()) return {};
  std::map<std::string, Members> groups;
  // The counters left behind are those of traffic rows whose email has no client. Once the new
  // clients are stored, NOT EXISTS would no longer find them.
  for (const auto& [email, up, down] : TRY((write.Query<std::string, std::int64_t, std::int64_t>(
           "SELECT email, up, down FROM client_traffics WHERE NOT EXISTS "
           "(SELECT 1 FROM clients WHERE clients.email = client_traffics.email) AND " +
               db::In(write, "email"),
           db::List(KeysOf(groupOf)))))) {
    Members& members = groups[groupOf.at(email)];
    members.Up = bounded(__int128(members.Up) + up);
    members.Down = bounded(__int128(members.Down) + down);
  }
  return shiftGroupBaselines(write, groups, 1);
}

Result<void> AdjustGroupBaselinesForLeftMembers(Write& write, const std::set<std::string>& groups) {
  for (const std::string& name : groups)
    for (const ClientGroup& group : TRY(db::Find<ClientGroup>(write, "WHERE name = ?", name))) {
      const Members left = TRY(sumMembers(write, "group_name = ?", name))[name];
      // Baselines go down here but not up. A baseline of 500 against remaining counters of 200
      // becomes 200, so that the next byte shows at once; a baseline of 100 stays.
      const std::int64_t up = std::min(group.ResetUp, left.Up);
      const std::int64_t down = std::min(group.ResetDown, left.Down);
      if (up != group.ResetUp || down != group.ResetDown) TRY(setBaselines(write, name, up, down));
    }
  return {};
}

}  // namespace store
