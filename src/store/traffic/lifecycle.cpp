/*
 * Moves clients and inbounds between running, ended and renewed, with bulk SQL on client_traffics,
 * clients and inbounds. The queries pick out who is due, and the updates then act on the emails or
 * rows handed back, so a caller queries first and writes afterwards. The reason stored in ended_by
 * links the two halves: ending writes it, and resuming picks out rows by it, so that what an
 * operator switched off isn't turned on again. Reports of masters count twice here: they can hold
 * back a renewal, and they can keep an ended client off.
 */
#include "store/traffic/lifecycle.h"

#include "base/json/json.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"
#include "model/traffic/client.h"
#include "store/inbounds/rows.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/masters.h"

namespace store {
namespace {

// DepletedCond without the masters, for client_traffics and inbounds alike. Binds now.
constexpr const char* spent =
    "((expiry_time > 0 AND expiry_time <= ?) OR (total > 0 AND up >= total - down))";

// A master that has fallen silent doesn't give anybody more traffic.
constexpr const char* spentElsewhere =
    "total > 0 AND EXISTS (SELECT 1 FROM client_global_traffics AS told WHERE told.email = "
    "client_traffics.email "
    "AND told.up >= client_traffics.total - told.down)";

// Returns the SET clause that ends a client or an inbound. Binds now.
std::string ending() {
  // Expiry is tested first, so a row that is past both limits is recorded as expired. Whatever
  // else ended it, including a quota that only a master saw used up, falls to the ELSE branch and
  // counts as quota. The placeholder stands in the SET clause, so `now` must be bound before the
  // values of the WHERE clause.
  return fmt::format(
      "enable = FALSE, ended_by = CASE WHEN expiry_time > 0 AND expiry_time <= ? THEN '{}' ELSE '{}' END",
      EndedByExpiry, EndedByQuota);
}

// Who came to this panel when he had used up some of his renewals has more left by its count than he has. A
// master that hasn't come for a month counts no more.
constexpr const char* hasNoneLeft =
    "EXISTS (SELECT 1 FROM client_global_traffics AS told WHERE told.email = client_traffics.email "
    "AND told.is_last_period AND told.updated_at > ?)";
// This is 2,592,000,000 ms, more than a 32-bit int holds, so the product must be computed as
// UnixMs.
constexpr UnixMs masterMemory = UnixMs{30} * 86'400'000;

// The joins are inner ones, so a link whose client or inbound no longer exists yields no row.
constexpr const char* attachments =
    "FROM clients JOIN client_inbounds link ON link.client_id = clients.id "
    "JOIN inbounds ON inbounds.id = link.inbound_id";

// The node's column lies behind the settings, and reading it for each attachment would walk through them.
std::string isRenewedHere() {
  return fmt::format("link.inbound_id IN (SELECT id FROM inbounds WHERE {})", RenewedHere);
}

}  // namespace

// Yields one entry for each link, so a client with three inbounds appears three times, and one
// without any doesn't appear at all.
Result<std::vector<Attachment>> AttachmentsOf(db::Handle& handle, const std::vector<std::string>& emails) {
  std::vector<Attachment> found;
  if (emails.empty()) return found;
  for (auto& [email, inboundId, renewed] : TRY((handle.Query<std::string, std::int64_t, bool>(
           fmt::format("SELECT clients.email, link.inbound_id, {} {} WHERE {} ORDER BY clients.id",
                       isRenewedHere(), attachments, db::In(handle, "clients.email")),
           db::List(emails)))))
    found.push_back({std::move(email), inboundId, renewed});
  return found;
}

Result<std::vector<std::tuple<std::string, UnixMs>>> DelayedClients(db::Handle& handle) {
  return handle.Query<std::string, UnixMs>(
      "SELECT email, expiry_time FROM client_traffics WHERE expiry_time < 0");
}

// The values are bound in the order of their placeholders: `now` for the expiry, the masters'
// cutoff inside hasNoneLeft, then `overdue` inside the EXISTS. HasRenewalsLeft binds nothing. One
// attachment that is renewed here is enough. Without one, the client has to wait until `overdue`
// has passed his expiry, and a client with no attachment is never returned.
Result<std::vector<ClientTraffic>> ClientsDueForRenewal(db::Handle& handle, UnixMs now, UnixMs overdue) {
  return db::Find<ClientTraffic>(
      handle,
      fmt::format("WHERE expiry_time > 0 AND expiry_time <= ? AND {} "
                  "AND NOT {} AND EXISTS (SELECT 1 {} WHERE clients.email = client_traffics.email "
                  "AND (client_traffics.expiry_time <= ? OR {}))",
                  HasRenewalsLeft(), hasNoneLeft, attachments, isRenewedHere()),
      now, now - masterMemory, overdue);
}

Result<void> SaveRenewals(Write& write, const std::vector<Renewal>& renewals) {
  std::vector<ClientLimits> expiries;
  json::array counts;
  for (const auto& [client, dueAt] : renewals) {
    // Total stays unset, so the quota is kept. IsSwitched only adds a date for `enable` to the
    // directory row; neither table's enable column is written here.
    expiries.push_back(
        {.Email = client.Email, .ExpiryTime = client.ExpiryTime, .DecidedAt = dueAt, .IsSwitched = true});
    counts.push_back(json::array{client.Email, client.ResetCount});
  }
  TRY(SetClientLimits(write, expiries));
  return db::Send(write,
                  fmt::format("UPDATE client_traffics SET reset_count = given.renewals FROM {} "
                              "WHERE email = given.name",
                              db::Given(write, "name", {"renewals"})),
                  CompactJson(counts));
}

// The group baselines are adjusted while the rows still hold the counters that the next statement
// zeroes. The new last_reset is also what lets GlobalTrafficSince name these clients to a master
// whose report is gone.
Result<void> ZeroRenewedClients(Write& write, const std::vector<std::string>& emails) {
  TRY(AdjustGroupBaselinesForRemovedTraffic(write, emails));
  TRY(db::Send(write,
               "UPDATE client_traffics SET up = 0, down = 0, last_reset = ? WHERE " + db::In(write, "email"),
               write.Now, db::List(emails)));
  // A report left behind would still hold the traffic of the finished period, and DepletedCond
  // could match the client again right after his renewal.
  return ClearGlobalTraffic(write, emails);
}

// DepletedCond has three placeholders, and the last two both take the freshness cutoff. Its quota
// test is written as up >= total - down: with a total of 100 and 60 down, 40 up is enough to
// match.
Result<std::vector<ClientTraffic>> EnabledDepletedClients(db::Handle& handle, UnixMs now) {
  const UnixMs freshSince = now - GlobalTrafficLifetime;
  return db::Find<ClientTraffic>(handle, fmt::format("WHERE enable AND {}", DepletedCond), now, freshSince,
                                 freshSince);
}

// A traffic row that is off and marked switched_off is left alone. Otherwise it would get a reason
// in ended_by, and a later resume could turn on somebody whom an operator wants off. The directory
// row is disabled in either case.
Result<void> EndClients(Write& write, const std::vector<std::string>& emails, UnixMs now) {
  const std::string those = db::In(write, "email");
  TRY(db::Send(
      write,
      fmt::format("UPDATE client_traffics SET {} WHERE {} AND (enable OR NOT switched_off)", ending(), those),
      now, db::List(emails)));
  return db::Send(write, "UPDATE clients SET enable = FALSE WHERE " + those, db::List(emails));
}

Result<bool> HasEndedClients(db::Handle& handle) {
  return !TRY(handle.Query<int>(fmt::format("SELECT 1 FROM client_traffics WHERE {} LIMIT 1", EndedByLimits)))
              .empty();
}

Result<bool> HasEndedClients(db::Handle& handle, const std::vector<std::string>& emails) {
  const std::string sql = "SELECT 1 FROM client_traffics WHERE " + db::In(handle, "email") + " AND ";
  return !TRY(handle.Query<int>(sql + EndedByLimits + " LIMIT 1", db::List(emails))).empty();
}

// Unlike DepletedCond, spentElsewhere ignores the age of a report. With a total of 100, a report
// of 60 up and 50 down keeps the client ended however old it is, until the report is deleted or
// the quota raised.
Result<std::vector<std::string>> EndedClientsWithinLimits(db::Handle& handle, UnixMs now) {
  return handle.Query<std::string>(
      fmt::format("SELECT email FROM client_traffics WHERE {} AND NOT ({} OR {})", EndedByLimits, spent,
                  spentElsewhere),
      now);
}

// The rows are read before the update, because afterwards `enable` would no longer match them.
// Inbounds of nodes are left out by node_id IS NULL.
Result<std::vector<Inbound>> DisableDepletedInbounds(Write& write, UnixMs now) {
  auto inbounds = TRY(db::Find<Inbound>(
      write, fmt::format("WHERE enable AND {} AND node_id IS NULL ORDER BY id", spent), now));
  for (const Inbound& inbound : inbounds)
    TRY(write.Execute(fmt::format("UPDATE inbounds SET {} WHERE id = ?", ending()), now, inbound.Id));
  return inbounds;
}

Result<std::vector<Inbound>> ResumeInbounds(Write& write, UnixMs now) {
  auto inbounds = TRY(db::Find<Inbound>(
      write, fmt::format("WHERE {} AND NOT {} AND node_id IS NULL ORDER BY id", EndedByLimits, spent), now));
  for (Inbound& inbound : inbounds) {
    TRY(SetInboundEnable(write, inbound.Id, true));
    // The row was read before the switch, so the copy that is returned has to be changed as well.
    inbound.Enable = true;
  }
  return inbounds;
}

}  // namespace store
