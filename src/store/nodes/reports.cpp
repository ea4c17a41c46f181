/*
 * Books what a node reports in node_client_traffics, whose client_id leads to the client's own row
 * in client_traffics, and row_id to his row on the node. NoteClientsOfNode adds entries ahead of a
 * push, still without a row_id, and SaveNodeClients stores the reported ones. While is_baseline is
 * false, the stored counters are no base for charging growth: NoteMadeResets clears it after a
 * reset, and CountFromMadeResets sets it again with counters of zero. The other functions carry
 * reported traffic, renewals, new clients and inbounds over into this panel's own tables.
 */
#include "store/nodes/reports.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "db/handle.h"
#include "db/record.h"
#include "model/clients/emails_of.h"
#include "model/clients/shared.h"
#include "model/inbounds/tags.h"
#include "model/protocols/shadowsocks.h"
#include "store/inbounds/rows.h"
#include "store/inbounds/tags.h"
#include "store/nodes/pending.h"
#include "store/traffic/counters.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/lifecycle.h"
#include "store/traffic/masters.h"
#include "store/traffic/rows.h"

namespace store {
namespace {

constexpr const char* isAttachedTo =
    "FROM clients JOIN client_inbounds link ON link.client_id = clients.id WHERE link.inbound_id";

// The clause ends with a comma, so the caller has to append at least one more assignment.
std::string taking(std::initializer_list<const char*> columns) {
  std::string clause = "ON CONFLICT(email) DO UPDATE SET ";
  for (const char* column : columns) clause += fmt::format("{0} = excluded.{0}, ", column);
  return clause;
}

// Returns what the node may call a client. If somebody else may have the name there, too, it stands in
// NodeClientTraffic::Email after the client's id.
std::string_view nameIn(std::string_view email) {
  // For " 12 ann" the second space is at 3, so the name starts at 4: "ann". The result points into
  // `email` and must not outlive it.
  return email.starts_with(' ') ? email.substr(email.find(' ', 1) + 1) : email;
}

}  // namespace

Result<std::vector<NodeClient>> ClientsOfNode(db::Handle& handle, std::int64_t nodeId) {
  const db::Table& table = db::TableOf<NodeClientTraffic>();
  // The email here is selected as one more column after those of the table, so its index is their
  // count.
  const int emailHere = static_cast<int>(table.Columns.size());
  std::vector<NodeClient> clients;
  const auto read = [&](const db::Row& row) {
    NodeClient& client = clients.emplace_back();
    db::Read(table, row, &client.Row);
    // With a ClientId of 0 no traffic row was found for him, so the node's name is all there is.
    // With any other, a null column means that the client is gone here, and Email stays nullopt.
    if (!client.Row.ClientId) client.Email = client.Row.Email;
    else if (!row.IsNull(emailHere)) client.Email = row.Text(emailHere);
  };
  TRY(handle.Run(db::SelectSqlWith(table,
                                   "(SELECT own.email FROM client_traffics own JOIN clients ON "
                                   "clients.email = TRIM(own.email) WHERE own.id = client_id)",
                                   "WHERE node_id = ? ORDER BY id"),
                 std::array{db::Value(nodeId)}, read));
  return clients;
}

Result<void> SaveNodeClients(Write& write, const std::vector<NodeClientTraffic>& clients) {
  TRY(db::InsertAll(write, clients,
                    "ON CONFLICT(node_id, email) DO UPDATE SET client_id = excluded.client_id, "
                    "row_id = excluded.row_id, up = excluded.up, down = excluded.down, "
                    "reset_count = excluded.reset_count, is_baseline = excluded.is_baseline, "
                    "may_lack_reset = excluded.may_lack_reset, moved = excluded.moved, "
                    "created_at = excluded.created_at"));
  // Only rows with a ClientId of 0 need the lookup. It covers such rows of other nodes and earlier
  // reports too, and those without a matching email stay at 0.
  if (std::ranges::all_of(clients, &NodeClientTraffic::ClientId)) return {};
  return db::Send(write,
                  "UPDATE node_client_traffics SET client_id = own.id FROM client_traffics own "
                  "WHERE client_id = 0 AND own.email = node_client_traffics.email");
}

Result<void> FollowOlderCopy(Write& write, std::int64_t nodeId, const std::vector<ClientTraffic>& there) {
  const std::vector<NodeClient> clients = TRY(ClientsOfNode(write, nodeId));
  std::unordered_map<std::int64_t, const NodeClient*> byRow;
  std::unordered_set<std::string_view> emails;
  for (const NodeClient& client : clients) {
    // These pointers, and the views in `emails`, refer to `clients`, which must stay unchanged
    // until the loop below is done.
    if (client.Row.RowId) byRow.emplace(*client.Row.RowId, &client);
    emails.insert(client.Row.Email);
  }
  std::vector<NodeClientTraffic> found;
  std::vector<std::string> reset;
  for (const ClientTraffic& row : there) {
    const auto client = byRow.find(row.Id);
    const bool isKnown = client != byRow.end();
    // Neither the row nor the email was known to belong to a client of this panel.
    if (!isKnown && !emails.contains(row.Email)) continue;
    // The negative ClientId, say -7 for row 7, holds until the client is known. It keeps
    // SaveNodeClients from linking the row to whoever has this email here today, which it would do
    // for 0.
    NodeClientTraffic& next = found.emplace_back(NodeClientTraffic{.NodeId = nodeId,
                                                                   .Email = row.Email,
                                                                   .ClientId = -std::abs(row.Id),
                                                                   .RowId = row.Id,
                                                                   .Up = row.Up,
                                                                   .Down = row.Down,
                                                                   .ResetCount = row.ResetCount});
    if (!isKnown) continue;  // he was deleted here since, and somebody else has got his email
    const auto& [before, email] = *client->second;
    next.ClientId = before.ClientId;
    next.CreatedAt = before.CreatedAt;
    // Counters only grow until a reset. If the copy has 500 and the last report had 120, he was
    // reset in between, and the copy has lost that. Without a baseline, the stored counters can't
    // tell, so he is reset as well.
    const bool isReset =
        !before.IsBaseline || UsedTraffic(row.Up, row.Down) > UsedTraffic(before.Up, before.Down);
    if (isReset && email) reset.push_back(*email);
  }
  // Clients may have other emails in the copy, and rows are matched by email when they are saved.
  // Old rows would therefore remain beside the new ones, or be taken for somebody else's.
  TRY(write.Execute("DELETE FROM node_client_traffics WHERE node_id = ?", nodeId));
  TRY(SaveNodeClients(write, found));
  return QueueResetsOnNode(write, nodeId, reset);
}

// Goes by the ids of the rows, so these have to come from ClientsOfNode, not straight from a
// report.
Result<void> ForgetNodeClients(Write& write, const std::vector<NodeClientTraffic>& clients) {
  if (clients.empty()) return {};
  std::vector<std::int64_t> ids;
  for (const NodeClientTraffic& client : clients) ids.push_back(client.Id);
  return write.Execute("DELETE FROM node_client_traffics WHERE " + db::InNumbers(write, "id"), db::List(ids));
}

Result<bool> MayHitOthers(db::Handle& handle, std::int64_t nodeId, const std::vector<PushedClient>& clients) {
  std::vector<std::string> emails, names;
  for (const PushedClient& client : clients) {
    emails.push_back(client.Email);
    if (!client.Before.empty()) names.push_back(client.Before);
    if (client.IsNamed) names.push_back(client.Email);
  }
  auto ids = TRY((handle.QueryAs<std::unordered_map<std::string, std::int64_t>>(
      "SELECT email, id FROM client_traffics WHERE " + db::In(handle, "email"), db::List(emails))));
  // Reads who holds one of the names there, plain or after an id. The third column tells whether
  // the holder is still a client here, but on none of the node's inbounds.
  const auto there = TRY((handle.Query<std::string, std::int64_t, bool>(
      "SELECT email, client_id, EXISTS (SELECT 1 FROM client_traffics own JOIN clients ON "
      "clients.email = own.email WHERE own.id = node_client_traffics.client_id AND NOT EXISTS "
      "(SELECT 1 FROM client_inbounds link JOIN inbounds ON inbounds.id = link.inbound_id "
      "WHERE link.client_id = clients.id AND inbounds.node_id = node_client_traffics.node_id)) "
      "FROM node_client_traffics WHERE node_id = ? AND client_id <> 0 AND "
      "(email LIKE ' %' OR email IN (SELECT email FROM node_client_traffics WHERE node_id = ? AND " +
          db::In(handle, "email") + "))",
      nodeId, nodeId, db::List(names))));
  return std::ranges::any_of(clients, [&](const PushedClient& client) {
    return std::ranges::any_of(there, [&](const auto& holder) {
      const auto& [email, id, hasJustLeft] = holder;
      // A holder of the new name counts only if he has just left, but a holder of the old name
      // always does.
      const bool isTaken = client.IsNamed && hasJustLeft && nameIn(email) == client.Email;
      // If client 5 was "ann" and the node has " 8 ann" for client 8, the names match and 8
      // differs from 5, so the push could hit 8. A client without a traffic row gets id 0 here,
      // which no holder has, so every match counts as somebody else.
      return (isTaken || nameIn(email) == client.Before) && id != ids[client.Email];
    });
  });
}

Result<std::unordered_set<std::string>> UnclearEmails(db::Handle& handle, std::int64_t nodeId) {
  std::unordered_set<std::string> unclear;
  for (const auto& [row, email] : TRY(ClientsOfNode(handle, nodeId))) {
    // This is also true for a deleted client, whose email is nullopt. Then only his name on the
    // node is added.
    if (email == row.Email) continue;
    unclear.emplace(nameIn(row.Email));
    if (email) unclear.insert(*email);
  }
  return unclear;
}

// A client who was never reported begins with zero anyway.
Result<void> NoteMadeResets(Write& write, const std::vector<NodePendingReset>& made) {
  std::vector<std::int64_t> ids;
  for (const NodePendingReset& reset : made) ids.push_back(reset.Id);
  // Finds the clients through the queue, by the email that each reset was queued for. Both flags
  // together are what CountFromMadeResets looks for.
  return db::Send(write,
                  "UPDATE node_client_traffics SET is_baseline = FALSE, may_lack_reset = TRUE "
                  "WHERE row_id IS NOT NULL AND (node_id, client_id) IN "
                  "(SELECT queued.node_id, own.id FROM node_pending_resets queued "
                  "JOIN client_traffics own ON own.email = queued.email WHERE " +
                      db::InNumbers(write, "queued.id") + ")",
                  db::List(ids));
}

Result<void> CountFromMadeResets(db::Database& database, Writer& writer, std::int64_t nodeId) {
  // The query only spares the writer a run without work. The update checks the same condition
  // again, so it doesn't rely on what was read before.
  const std::string those = " WHERE node_id = ? AND may_lack_reset AND NOT is_baseline";
  if (TRY(database.Query<std::int64_t>("SELECT id FROM node_client_traffics" + those + " LIMIT 1", nodeId))
          .empty())
    return {};
  return writer.Run([&](Write& write) {
    // From zero, the next report is charged in full: after a reset at 900, a count of 30 adds 30
    // instead of being compared with 900.
    return db::Send(write,
                    "UPDATE node_client_traffics SET up = 0, down = 0, is_baseline = TRUE, "
                    "may_lack_reset = FALSE" +
                        those,
                    nodeId);
  });
}

// Who has an email there already keeps it until the node reports somebody else.
Result<void> NoteClientsOfNode(Write& write, std::int64_t nodeId, std::int64_t inboundId,
                               const std::vector<PushedClient>& clients) {
  if (clients.empty()) return {};
  json::array rows;
  for (const PushedClient& client : clients)
    rows.push_back({client.Email, client.CreatedAt, int{client.IsNamed}, int{client.IsMoved}});
  // Every statement below binds this text as its only value. The ids and the time are therefore
  // written into the SQL as numbers.
  const std::string given = CompactJson(rows);
  const std::string people = "client_traffics own JOIN " +
                             db::Given(write, "name", {"created", "is_named", "is_moved"}) +
                             " ON own.email = given.name ";
  const auto note = [&](const char* email, const std::string& whom) {
    return db::Send(write,
                    fmt::format("INSERT INTO node_client_traffics"
                                "(node_id, email, client_id, created_at, up, down, is_baseline) "
                                "SELECT {}, {}, own.id, given.created, 0, 0, FALSE FROM {} WHERE {} "
                                "ON CONFLICT(node_id, email) DO NOTHING",
                                nodeId, email, people, whom),
                    given);
  };
  // Whoever holds the email on the node keeps the row, as a conflict changes nothing.
  TRY(note("own.email", "given.is_named = 1"));
  // Has to come second: it serves those who still have no row on the node, as their name was
  // taken. Client 12 then stands as " 12 ann", which nameIn turns back into "ann".
  TRY(note("' ' || own.id || ' ' || own.email",
           fmt::format("given.is_named = 1 AND own.id NOT IN "
                       "(SELECT client_id FROM node_client_traffics WHERE node_id = {})",
                       nodeId)));
  // Comes after the inserts, so that new rows get the entry, too. For inbound 7 at time 1000 it
  // appends ",7/1000", and earlier moves stay in front of it.
  return db::Send(
      write,
      fmt::format("UPDATE node_client_traffics SET moved = moved || ',{}/{}' "
                  "FROM (SELECT there.id FROM {} JOIN node_client_traffics there ON there.client_id = own.id "
                  "WHERE there.node_id = {} AND given.is_moved = 1) AS told "
                  "WHERE node_client_traffics.id = told.id",
                  inboundId, write.Now, people, nodeId),
      given);
}

// Each email should be in `grown` once. An UPDATE with FROM changes a row only once, so a second
// entry for it wouldn't be added on top.
Result<void> AddReportedTraffic(Write& write, const std::vector<ClientTraffic>& grown) {
  if (grown.empty()) return {};
  std::string rows;
  for (const ClientTraffic& client : grown) {
    // Builds an array of arrays by hand, in the order of the columns given below:
    // [["ann",10,20,1000],["bob",5,0,900]].
    rows += rows.empty() ? "[[" : ",[";
    AppendJsonString(rows, client.Email);
    fmt::format_to(std::back_inserter(rows), ",{},{},{}]", client.Up, client.Down, client.LastOnline);
  }
  rows += ']';
  return write.Execute(
      fmt::format("UPDATE client_traffics SET up = {}, down = {}, last_online = {} FROM {} "
                  "WHERE email = given.name",
                  CappedSumExpr("up", "given.more_up"), CappedSumExpr("down", "given.more_down"),
                  db::GreatestExpr(write, "COALESCE(last_online, 0)", "given.seen"),
                  db::Given(write, "name", {"more_up", "more_down", "seen"})),
      rows);
}

// The CASE sees the row as it was before this update, so `enable` still tells whether the client
// was active, although it is set to FALSE beside it.
Result<void> EndReportedClients(Write& write, const std::vector<ClientTraffic>& rows) {
  return db::InsertAll(write, rows,
                       "ON CONFLICT(email) DO UPDATE SET enable = FALSE, ended_by = CASE WHEN "
                       "client_traffics.enable THEN excluded.ended_by ELSE client_traffics.ended_by END");
}

Result<void> TakeReportedRenewals(Write& write, const std::vector<ClientTraffic>& rows) {
  if (rows.empty()) return {};
  const std::vector<std::string> emails = EmailsOf(rows);
  // Has to run before the rows are overwritten, as the earlier counters are gone after that.
  TRY(AdjustGroupBaselinesForRemovedTraffic(write, emails));
  // last_reset gets the time of this write instead of the node's value, and last_online is never
  // lowered. These two also complete the list that taking() leaves open.
  TRY(db::InsertAll(
      write, rows,
      taking({"up", "down", "enable", "ended_by", "switched_off", "total", "expiry_time", "reset",
              "reset_day", "reset_weekday", "reset_max", "reset_count"}) +
          fmt::format("last_reset = {}, last_online = {}", write.Now,
                      db::GreatestExpr(write, "client_traffics.last_online", "excluded.last_online"))));
  return ClearGlobalTraffic(write, emails);
}

Result<void> InsertReportedClients(Write& write, const std::vector<ClientTraffic>& rows) {
  // Rows left by deleted clients have to go first. Otherwise the insert below would skip the new
  // clients as conflicts.
  TRY(DelStatsOfStrangers(write, EmailsOf(rows)));
  std::vector<std::string> imported;
  for (const ClientTraffic& row : rows)
    if (HasImportedCounters(row)) imported.push_back(row.Email);
  // Has to be asked before the insert, after which each of them has a row. Those who have one
  // already keep their own counters, so they must not be marked as imported.
  const auto known = TRY(EmailsWithTrafficRow(write, imported));
  std::erase_if(imported, [&](const std::string& email) { return known.contains(email); });
  TRY(db::InsertAll(write, rows, "ON CONFLICT(email) DO NOTHING"));
  return MarkAsImported(write, imported);
}

Result<void> SaveReportedInbound(Write& write, const Inbound& inbound) {
  // All other columns are taken from the node. A column added to Inbound is therefore overwritten
  // by reports, unless it is listed here.
  constexpr std::string_view others[] = {"id", "user_id", "ended_by", "settings", "tag", "node_id"};
  std::string changes;
  std::vector<db::Value> values;
  for (const Field& field : db::TableOf<Inbound>().Columns) {
    if (std::ranges::count(others, field.Column)) continue;
    changes += fmt::format("{}{} = ?", changes.empty() ? "" : ", ", field.Column);
    values.push_back(db::StoredForm(field, &inbound));
  }
  values.emplace_back(inbound.Id);
  return write.Run("UPDATE inbounds SET " + changes + " WHERE id = ?", values, [](const db::Row&) {});
}

Result<std::optional<Inbound>> InsertReportedInbound(Write& write, std::int64_t nodeId, Inbound inbound) {
  // A taken tag is tried once more in its other form, unless it has the node's prefix already. In
  // that case the second lookup finds the same tag, and nothing is inserted.
  if (TRY(FindInboundIdByTag(write, inbound.Tag))) {
    if (!inbound.Tag.starts_with(NodeTagPrefix(nodeId))) inbound.Tag = OtherTagForm(inbound.Tag, nodeId);
    if (TRY(FindInboundIdByTag(write, inbound.Tag))) return std::nullopt;
  }
  // Prefers the owner of the node's first inbound (rank 0), then the first user (rank 1). With
  // neither, the id 1 is used.
  const auto owners = TRY(write.Query<std::int64_t>(
      "SELECT user_id FROM (SELECT user_id, 0 AS rank, id FROM inbounds WHERE node_id = ? "
      "UNION ALL SELECT id, 1, id FROM users) AS owners ORDER BY rank, id LIMIT 1",
      nodeId));
  inbound.UserId = owners.empty() ? 1 : owners.front();
  inbound.NodeID = nodeId;
  inbound.Id = TRY(InsertInbound(write, inbound));
  return inbound;
}

Result<std::unordered_set<std::string>> OriginsOfOtherNodes(db::Handle& handle, std::int64_t nodeId) {
  // An inbound that a node has only just got from here has no origin yet.
  return handle.QueryAs<std::unordered_set<std::string>>(
      "SELECT origin_node_guid FROM inbounds WHERE node_id <> ? AND origin_node_guid <> '' UNION "
      "SELECT guid FROM nodes WHERE id <> ? AND guid <> '' AND id IN (SELECT node_id FROM inbounds)",
      nodeId, nodeId);
}

Result<std::unordered_map<std::int64_t, std::unordered_set<std::string>>> AttachmentsOfNode(
    db::Handle& handle, std::int64_t nodeId) {
  // An inbound without clients has no entry.
  std::unordered_map<std::int64_t, std::unordered_set<std::string>> attached;
  for (auto& [inboundId, email] : TRY((handle.Query<std::int64_t, std::string>(
           fmt::format(
               "SELECT link.inbound_id, clients.email {} IN (SELECT id FROM inbounds WHERE node_id = ?)",
               isAttachedTo),
           nodeId))))
    attached[inboundId].insert(std::move(email));
  return attached;
}

bool HasSameClient(const SettingsDocument& there, const std::string& email, const ClientRecord& row,
                   bool isOlderCopy) {
  const json::object* entry = there.FindClient(email);
  if (!entry) return false;
  // A CreatedAt of 0 means that the time is unknown, so it can't prove anything.
  if (isOlderCopy && row.CreatedAt && IntegerOf(At(*entry, "created_at")) == row.CreatedAt) return true;
  // In Shadowsocks 2022 he has another password on each inbound. Then another credential has to tell, unless
  // he has none.
  const std::string_view method = FindText(there.Root(), "method");
  // The password is left out of the comparison only if the row has a UUID, or if its password
  // would fit the method as a key.
  const bool hasOwnPassword =
      Shadowsocks2022KeyBytes(method) && (!row.UUID.empty() || ValidShadowsocks2022Key(method, row.Password));
  const auto isSame = [&](const SharedCredential& credential) {
    const std::string& ours = row.*credential.Stored;
    // A credential that the row lacks doesn't count against him. The subscription id below does:
    // without one there is no match.
    return ours.empty() || (hasOwnPassword && credential.Key == "password") ||
           ours == FindText(*entry, credential.Key);
  };
  return !row.SubID.empty() && row.SubID == FindText(*entry, "subId") &&
         std::ranges::all_of(SharedCredentials, isSame);
}

Result<std::unordered_map<std::string, bool>> ClientsElsewhere(db::Handle& handle, std::int64_t nodeId,
                                                               const std::vector<std::string>& emails) {
  std::unordered_map<std::string, bool> elsewhere;
  if (emails.empty()) return elsewhere;
  // Gives a row for each inbound elsewhere. Being in the map at all means that he is on one, and
  // the flag is true if any of them makes this panel renew him: false, then true, gives true.
  for (auto& [email, isRenewedHere] : TRY((handle.Query<std::string, bool>(
           fmt::format("SELECT clients.email, link.inbound_id IN (SELECT id FROM inbounds WHERE {}) {} "
                       "NOT IN (SELECT id FROM inbounds WHERE node_id = ?) AND {}",
                       RenewedHere, isAttachedTo, db::In(handle, "clients.email")),
           nodeId, db::List(emails)))))
    elsewhere[std::move(email)] |= isRenewedHere;
  return elsewhere;
}

}  // namespace store
