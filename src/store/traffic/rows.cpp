/*
 * Keeps the traffic rows in step with the clients: rows are upserted when clients join an inbound,
 * rewritten when their limits change, deleted when they are no longer needed, and read for
 * display. Joining clients and changed settings both end in putRows, which overwrites limits but
 * leaves the stored counters alone. Where rows join or leave the totals of groups, the baselines
 * are adjusted first, in the same write. Readers that take `now` pass their rows through
 * OverlayGlobalTraffic, so they can return more than is stored; the other readers return the
 * stored counters.
 */
#include "store/traffic/rows.h"

#include "base/text/text.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"
#include "model/clients/emails_of.h"
#include "model/clients/rules.h"
#include "model/clients/shared.h"
#include "model/emails.h"
#include "store/directory/attachments.h"
#include "store/directory/rows.h"
#include "store/traffic/counters.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/ips.h"
#include "store/traffic/masters.h"

namespace store {
namespace {

// These columns are what putRows overwrites in an existing row. A limit that is missing here would
// reach new rows only. UpdateClientStat spells out the same columns, so a new limit has to be
// added in both places.
constexpr std::string_view limits[] = {"enable",    "total",         "expiry_time", "reset",
                                       "reset_day", "reset_weekday", "reset_max"};

// Joining an inbound passes this to putRows. A mere change of limits passes an empty string
// instead, so that the row stays with the inbound it has.
constexpr const char* movesToInbound = "inbound_id = excluded.inbound_id, ";

// A client whom the charge has ended is off already. An operator's form that only repeats that leaves the
// reason of his end, and one that switches him removes it.
constexpr const char* keepsReason =
    "ended_by = CASE WHEN client_traffics.enable = excluded.enable "
    "THEN client_traffics.ended_by ELSE '' END, "
    "switched_off = client_traffics.switched_off AND NOT excluded.enable";

// The counters keep their defaults. They matter only for a row that is really inserted, as the
// upsert doesn't assign them to an existing one.
ClientTraffic rowOf(const Client& client, std::int64_t inboundId) {
  ClientTraffic row{.InboundId = inboundId, .Email = client.Email};
  CopyLimits(client, row);
  return row;
}

// Upserts rows. An existing row gets the limits and the assignments in `columns`, each followed by ", ".
Result<void> putRows(Write& write, std::int64_t inboundId, const std::vector<Client>& clients,
                     std::string columns) {
  // The keys are views into `clients`, which outlives the map. A later entry with the same email
  // replaces an earlier one: totals of 5 and then 9 for one email give a single row with 9.
  std::unordered_map<std::string_view, ClientTraffic> byEmail;
  for (const Client& client : clients) {
    // Each client is checked before anything is written, so one invalid renewal fails the call
    // without storing the others.
    TRY(ValidateClientRenewal(client));
    if (!client.Email.empty()) byEmail[client.Email] = rowOf(client, inboundId);
  }
  // The second pass puts the rows in the order of the clients, which the map doesn't keep.
  std::vector<ClientTraffic> rows;
  for (const Client& client : clients)
    if (const auto row = byEmail.find(client.Email); row != byEmail.end()) {
      rows.push_back(std::move(row->second));
      // Once its row is taken, an email is removed, so a duplicate further on finds nothing and
      // the statement has no email twice.
      byEmail.erase(row);
    }
  // Each assignment ends in a comma, since `keepsReason` follows as the last part and has none.
  for (const std::string_view column : limits) columns += fmt::format("{0} = excluded.{0}, ", column);
  return db::InsertAll(write, rows, "ON CONFLICT(email) DO UPDATE SET " + columns + keepsReason);
}

// `clientIds` is a subquery that is pasted into the SQL, so it must be a fixed text and never
// input. A client on several inbounds still gives one row, because IN only tests membership.
Result<std::vector<ClientTraffic>> trafficsOf(db::Handle& handle, const char* clientIds, UnixMs now) {
  auto rows = TRY(db::Find<ClientTraffic>(
      handle,
      fmt::format("WHERE email IN (SELECT email FROM clients WHERE id IN ({})) ORDER BY id", clientIds)));
  OverlayGlobalTraffic(handle, rows, now);
  return rows;
}

}  // namespace

Result<void> AddClientStats(Write& write, std::int64_t inboundId, const std::vector<Client>& clients) {
  TRY(AdjustGroupBaselinesForKeptTraffic(write, clients));
  return putRows(write, inboundId, clients, movesToInbound);
}

// Imported rows go in first and claim their emails; the clients that remain get fresh rows or new
// limits through putRows.
Result<void> AddClientStatsOfInbound(Write& write, const Inbound& inbound, std::vector<Client> clients) {
  std::vector<ClientTraffic> rows;
  std::unordered_set<std::string> brought;
  for (ClientTraffic row : inbound.ClientStats) {
    row.Email = Trim(row.Email);
    // The first imported row of an email wins, unlike in putRows, where the last entry does.
    // Emails are trimmed before the comparison, so " a" and "a" are duplicates.
    if (row.Email.empty() || !brought.insert(row.Email).second) continue;
    // The imported row carries the inbound id of where it came from, which means nothing here.
    row.InboundId = inbound.Id;
    row.Up = ClampCounter(row.Up);
    row.Down = ClampCounter(row.Down);
    rows.push_back(std::move(row));
  }
  // This runs before the list is thinned out below, so that it covers clients with imported rows,
  // too.
  TRY(AdjustGroupBaselinesForKeptTraffic(write, clients));
  TRY(db::InsertAll(write, rows, "ON CONFLICT(email) DO NOTHING"));
  // Without this, putRows would overwrite the limits that were just imported. It also holds for a
  // client whose imported row gave way to a stored one, which is why that row stays unchanged.
  std::erase_if(clients, [&](const Client& client) { return brought.contains(client.Email); });
  return putRows(write, inbound.Id, clients, movesToInbound);
}

// Expressions in SET see the row as it was, so `enable` in the CASE is the old state although the
// same statement assigns it. A row that is off and stays off keeps its reason; one that is
// switched on loses both the reason and the switched_off mark. The first parameter is the new
// email, the last one the old email that finds the row.
Result<void> UpdateClientStat(Write& write, const std::string& email, const Client& client) {
  TRY(ValidateClientRenewal(client));
  return db::Send(
      write,
      "UPDATE client_traffics SET email = ?, ended_by = CASE WHEN enable = ? THEN ended_by ELSE '' "
      "END, switched_off = switched_off AND NOT ?, enable = ?, total = ?, expiry_time = ?, reset = ?, "
      "reset_day = ?, reset_weekday = ?, reset_max = ? WHERE email = ?",
      client.Email, client.Enable, client.Enable, client.Enable, client.TotalGB, client.ExpiryTime,
      client.Reset, client.ResetDay, client.ResetWeekday, client.ResetMax, email);
}

Result<void> DelClientStats(Write& write, const std::vector<std::string>& emails) {
  if (emails.empty()) return {};
  // The baselines must be adjusted while the rows and their counters still exist.
  TRY(AdjustGroupBaselinesForRemovedTraffic(write, emails));
  for (const char* table : {"client_traffics", "client_global_traffics", "node_pending_resets"})
    TRY(db::Send(write, fmt::format("DELETE FROM {} WHERE {}", table, db::In(write, "email")),
                 db::List(emails)));
  return {};
}

// `used` is looked up by folded email, so an email also survives if another inbound has it in a
// different spelling that folds to the same. Both deletions get the same shortened list.
Result<void> DelUnusedClientStats(Write& write, std::int64_t inboundId, std::vector<std::string> emails) {
  const auto used = TRY(EmailsUsedByOtherInbounds(write, emails, inboundId));
  std::erase_if(emails, [&](const std::string& email) { return used.contains(FoldedEmail(email)); });
  TRY(DelClientStats(write, emails));
  return DelClientIPs(write, emails);
}

// The trimmed email is looked up, so a row whose email has stray spaces isn't a stranger if the
// directory has it without them. Unlike DelClientStats, this leaves the masters' reports and the
// groups' baselines alone.
Result<void> DelStatsOfStrangers(Write& write, const std::vector<std::string>& emails) {
  if (emails.empty()) return {};
  return db::Send(write,
                  "DELETE FROM client_traffics WHERE TRIM(email) NOT IN (SELECT email FROM clients) AND " +
                      db::In(write, "email"),
                  db::List(emails));
}

// The entries of inbounds are searched as well as the directory. Entries without an email must be
// filtered out: a single NULL in the list of NOT IN would make the condition unknown for each row,
// and nothing would be deleted.
Result<std::int64_t> DelOrphanedClientStats(Write& write) {
  return write.Execute(fmt::format(
      "DELETE FROM client_traffics WHERE email NOT IN (SELECT email FROM clients) AND email NOT IN "
      "(SELECT {0} {1} WHERE {0} IS NOT NULL)",
      db::JSONFieldText(write, "client.value", "email"), db::JSONClientsFromInbound(write)));
}

// Sorts the new entries into three kinds. One that has a row and equals its old entry is skipped,
// one that has a row and differs gets new limits, and one without a row or without an old entry is
// added.
Result<void> UpdateClientTraffics(Write& write, std::int64_t inboundId, const SettingsDocument& old,
                                  const SettingsDocument& settings) {
  // An entry that has lost its row counts as new, or it would be served without a quota.
  std::vector<std::string> emails;
  for (const json::value& entry : settings.Entries()) emails.emplace_back(EmailOf(entry));
  // The rows are looked up once, before any are added.
  const auto counted = TRY(EmailsWithTrafficRow(write, emails));
  std::vector<Client> added;
  std::vector<Client> changed;
  for (const json::value& entry : settings.Entries()) {
    const std::string_view email = EmailOf(entry);
    const json::object* before = counted.contains(std::string(email)) ? old.FindClient(email) : nullptr;
    // The whole entry is compared, so a difference in a field that is no limit also leads to an
    // update, which then writes the same limits again.
    if (email.empty() || (before && EqualJson(*before, entry.get_object()))) continue;
    (before ? changed : added).push_back(TRY(FromJson<Client>(entry.get_object())));
  }
  // Added entries take the path of joining clients, which adjusts the baselines of groups and
  // moves an existing row to this inbound.
  TRY(AddClientStats(write, inboundId, added));
  return putRows(write, inboundId, changed, "");
}

// No id is used twice, even after its row was deleted: a master knows the client by it.
Result<void> MarkAsImported(Write& write, const std::vector<std::string>& emails) {
  if (emails.empty()) return {};
  // An aggregate without GROUP BY yields one row even for an empty table, so there is always a
  // first element.
  const auto lowest = TRY(write.Query<std::int64_t>("SELECT COALESCE(MIN(id), 0) FROM client_traffics"));
  // New ids lie below both the lowest id in use and the negated time. With a lowest id of 5 and a
  // time of 1000 they are -1001, -1002 and so on; with a lowest id of -1500 they start at -1501.
  // The time keeps them clear of ids from earlier moments whose rows are gone.
  std::int64_t id = std::min(lowest.at(0), -write.Now);
  json::array ids;
  for (const std::string& email : emails) ids.push_back(json::array{email, --id});
  // One statement renumbers all rows from a list of pairs. An email without a row matches nothing,
  // and its id is simply left out.
  return db::Send(write,
                  fmt::format("UPDATE client_traffics SET id = given.new_id FROM {} WHERE email = given.name",
                              db::Given(write, "name", {"new_id"})),
                  CompactJson(ids));
}

// A missing value is bound as NULL, for which COALESCE falls back to the stored counter. A given 0
// is a value and does zero it.
Result<void> UpdateClientTrafficByEmail(Write& write, const std::string& email,
                                        std::optional<std::int64_t> up, std::optional<std::int64_t> down) {
  return db::Send(write,
                  "UPDATE client_traffics SET up = COALESCE(?, up), down = COALESCE(?, down) WHERE email = ?",
                  up.transform(ClampCounter), down.transform(ClampCounter), email);
}

Result<void> BumpClientsLastOnline(Write& write, const std::vector<std::string>& emails) {
  return db::Send(write, "UPDATE client_traffics SET last_online = ? WHERE " + db::In(write, "email"),
                  write.Now, db::List(emails));
}

Result<std::optional<ClientTraffic>> GetClientTrafficByEmail(db::Handle& handle, const std::string& email,
                                                             UnixMs now) {
  auto rows = TRY(db::Find<ClientTraffic>(handle, "WHERE email = ?", email));
  const auto records = TRY(db::Find<ClientRecord>(handle, "WHERE email = ?", email));
  // Both the row and the directory's record are required; a row that outlived its client is not
  // returned.
  if (rows.empty() || records.empty()) return std::nullopt;
  OverlayGlobalTraffic(handle, rows, now);
  const std::vector<std::int64_t> inboundIds = TRY(GetInboundIdsForRecord(handle, records[0].Id));
  // The stored inbound id is replaced by the first current attachment, or by 0 for a client who
  // has none.
  rows[0].InboundId = inboundIds.empty() ? 0 : inboundIds.front();
  rows[0].UUID = records[0].UUID;
  rows[0].SubId = records[0].SubID;
  return std::move(rows[0]);
}

Result<std::vector<ClientTraffic>> GetActiveClientTraffics(db::Handle& handle,
                                                           const std::vector<std::string>& emails,
                                                           UnixMs now) {
  if (emails.empty()) return {};
  auto rows = TRY(db::Find<ClientTraffic>(handle, "WHERE " + db::In(handle, "email"), db::List(emails)));
  OverlayGlobalTraffic(handle, rows, now);
  return rows;
}

Result<std::vector<ClientTraffic>> GetAllClientTraffics(db::Handle& handle, UnixMs now) {
  auto rows = TRY(db::Find<ClientTraffic>(handle, ""));
  OverlayGlobalTraffic(handle, rows, now);
  return rows;
}

Result<std::vector<ClientTraffic>> GetAttachedClientTraffics(db::Handle& handle, UnixMs now) {
  return trafficsOf(handle, "SELECT client_id FROM client_inbounds", now);
}

Result<std::vector<ClientTraffic>> GetServedClientTraffics(db::Handle& handle, UnixMs now) {
  return trafficsOf(handle,
                    "SELECT client_id FROM client_inbounds JOIN inbounds ON inbounds.id = inbound_id "
                    "WHERE inbounds.enable",
                    now);
}

Result<std::unordered_map<std::string, UnixMs>> GetClientsLastOnline(db::Handle& handle) {
  return handle.QueryAs<std::unordered_map<std::string, UnixMs>>(
      "SELECT email, last_online FROM client_traffics");
}

Result<std::int64_t> CountClientTraffics(db::Handle& handle) {
  // COUNT returns a row for an empty table, too, so the access can't be out of range.
  return TRY(handle.Query<std::int64_t>("SELECT COUNT(*) FROM client_traffics")).at(0);
}

Result<std::vector<ClientTraffic>> GetClientTrafficTgBot(db::Handle& handle, std::int64_t tgId) {
  // Without this, an id of 0 would return each client whose record has 0 there.
  if (tgId <= 0) return {};
  const auto records = TRY(db::Find<ClientRecord>(handle, "WHERE tg_id = ? ORDER BY id", tgId));
  std::unordered_map<std::string, ClientTraffic> rows;
  for (ClientTraffic& row :
       TRY(db::Find<ClientTraffic>(handle, "WHERE " + db::In(handle, "email"), db::List(EmailsOf(records)))))
    rows[row.Email] = row;
  std::vector<ClientTraffic> traffics;
  for (const ClientRecord& record : records) {
    // The result has one element for each record, in the order of the records' ids. Indexing the
    // map makes a default row for a client who has none, and the directory's fields are then set
    // on it.
    ClientTraffic& traffic = traffics.emplace_back(std::move(rows[record.Email]));
    traffic.Enable = record.Enable;
    traffic.UUID = record.UUID;
    traffic.SubId = record.SubID;
  }
  return traffics;
}

// If several clients match, the row with the lowest id is returned.
Result<ClientTraffic> SearchClientTraffic(db::Handle& handle, const std::string& query) {
  if (query.empty()) return FailAs(db::NotFound, "record not found");  // many clients have no password
  return db::First<ClientTraffic>(
      handle,
      "WHERE email IN (SELECT email FROM clients WHERE uuid = ? OR password = ? OR id IN "
      "(SELECT client_id FROM client_inbounds WHERE password_override = ?)) ORDER BY id",
      query, query, query);
}

std::span<const Field> InboundTrafficSummary::Fields() {
  static constexpr Field fields[] = {
      Column<&InboundTrafficSummary::Id>("id", "id"),
      Column<&InboundTrafficSummary::Up>("up", "up"),
      Column<&InboundTrafficSummary::Down>("down", "down"),
      Column<&InboundTrafficSummary::Total>("total", "total"),
      Column<&InboundTrafficSummary::Enable>("enable", "enable"),
  };
  return fields;
}

// These are the counters of the inbounds themselves, so no reports of masters are laid over them.
Result<std::vector<InboundTrafficSummary>> GetInboundsTrafficSummary(db::Handle& handle) {
  return db::Find<InboundTrafficSummary>(handle, "");
}

Result<std::unordered_map<std::string, ClientTraffic>> ClientTrafficsByEmail(
    db::Handle& handle, const std::vector<std::string>& emails) {
  // The keys are the emails as the rows have them, with any spaces around them. The key is copied
  // before its row is moved into the map.
  std::unordered_map<std::string, ClientTraffic> found;
  for (ClientTraffic& row : TRY(db::Find<ClientTraffic>(
           handle, "WHERE TRIM(email) IN (SELECT email FROM clients) AND " + db::In(handle, "email"),
           db::List(emails))))
    found.emplace(row.Email, std::move(row));
  // A reset of all traffic enables every row. Clients that are disabled for another reason stay so.
  for (const std::string& email :
       TRY(handle.Query<std::string>("SELECT email FROM clients WHERE NOT enable")))
    if (const auto row = found.find(email); row != found.end()) row->second.Enable = false;
  return found;
}

// An email without a traffic row isn't returned either, so its absence doesn't prove that the row
// is enabled.
Result<std::unordered_set<std::string>> TrafficDisabledEmails(db::Handle& handle,
                                                              const std::vector<std::string>& emails) {
  if (emails.empty()) return {};
  return handle.QueryAs<std::unordered_set<std::string>>(
      "SELECT email FROM client_traffics WHERE NOT enable AND " + db::In(handle, "email"), db::List(emails));
}

Result<std::unordered_set<std::string>> EmailsWithTrafficRow(db::Handle& handle,
                                                             const std::vector<std::string>& emails) {
  return handle.QueryAs<std::unordered_set<std::string>>(
      "SELECT email FROM client_traffics WHERE " + db::In(handle, "email"), db::List(emails));
}

Result<std::vector<std::string>> EmailsWithoutTrafficRow(db::Handle& handle) {
  return handle.Query<std::string>(
      "SELECT email FROM clients WHERE id IN (SELECT client_id FROM client_inbounds) "
      "AND email NOT IN (SELECT email FROM client_traffics) ORDER BY id");
}

// Runs one update per subscription id. An id that no client has changes nothing, and the first
// failure ends the loop.
Result<void> SetLastSubFetches(Write& write, const std::unordered_map<std::string, UnixMs>& timesBySubId) {
  for (const auto& [subId, time] : timesBySubId)
    TRY(
        write.Execute("UPDATE client_traffics SET last_sub_fetch = ? WHERE email IN (SELECT email FROM "
                      "clients WHERE sub_id = ?)",
                      time, subId));
  return {};
}

}  // namespace store
