/*
 * Keeps the addresses that clients used in two tables: one list per email in inbound_client_ips,
 * and one per panel GUID and email in node_client_ips. Reports are merged into the stored JSON
 * lists, where the latest time of each address wins and expired entries drop out. Merges into
 * inbound_client_ips and pruning compare the old text when they write, so that they don't undo
 * concurrent changes. GetSeenClientIps joins both tables and hides what is older than the last
 * clearing. Entries and clearings are dated in seconds, while now is in milliseconds.
 */
#include "store/traffic/ips.h"

#include "base/logging/logger.h"
#include "base/maps.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"
#include "model/clients/dates.h"
#include "model/clients/record.h"
#include "model/node.h"
#include "model/traffic/ips.h"
#include "store/panel/setting_keys.h"

namespace store {
namespace {

// How often a merge tries to write its result before it gives up.
constexpr int mostAttempts = 8;
constexpr const char* byEmail = "WHERE client_email = ?";

using Entries = std::vector<ClientIpEntry>;

// Converts to seconds, the unit of the entries. Entries with exactly this time still count.
std::int64_t oldestAt(UnixMs now) { return now / 1000 - ClientIpLifetime; }

// Text that can't be read counts as an empty list, so that a merge replaces it instead of failing.
Entries parse(const std::string& ips) { return ListFromJson<ClientIpEntry>(ips).value_or(Entries()); }

Entries freshEntries(const RawJson& ips, UnixMs now) {
  return MergeClientIpEntries({}, parse(ips.Text), oldestAt(now));
}

// Like MergeClientIpEntries, for what another panel may have reported. If it is hacked, it fills no list, and
// what it dates far ahead doesn't stay for good.
Entries mergeReported(const Entries& stored, Entries incoming, std::int64_t oldest) {
  constexpr std::size_t mostAddresses = 200;
  constexpr std::size_t longestAddress = 64;
  std::erase_if(incoming, [](const ClientIpEntry& entry) { return entry.IP.size() > longestAddress; });
  // The cap is one lifetime after now. If now is 10000 s and the lifetime were 1800 s, oldest
  // would be 8200 and the cap 11800: an entry dated 99999 is stored as 11800 and expires after
  // 13600.
  for (ClientIpEntry& entry : incoming)
    entry.Timestamp = std::min(entry.Timestamp, oldest + 2 * ClientIpLifetime);
  Entries merged = MergeClientIpEntries(stored, incoming, oldest);
  if (merged.size() <= mostAddresses) return merged;
  SortClientIpEntries(merged);
  // Cuts from the front of the order that SortClientIpEntries makes: of 203 entries the first 3
  // go.
  merged.erase(merged.begin(), merged.end() - mostAddresses);
  return merged;
}

using Records = std::unordered_map<std::string, InboundClientIps>;  // by email

// Emails without a row are missing from the result. rest follows the condition, for an order or a
// lock.
Result<Records> findRecords(db::Handle& handle, const std::vector<std::string>& emails,
                            const std::string& rest = "") {
  Records records;
  for (InboundClientIps& record : TRY(db::Find<InboundClientIps>(
           handle, "WHERE " + db::In(handle, "client_email") + rest, db::List(emails))))
    records[record.ClientEmail] = record;
  return records;
}

// Locks the rows in the byte order of their emails, as merges do, so that the two can't deadlock.
Result<Records> lockRecords(db::Handle& transaction, const std::vector<std::string>& emails) {
  return findRecords(transaction, emails,
                     transaction.IsPostgres() ? R"( ORDER BY client_email COLLATE "C" FOR UPDATE)" : "");
}

// Sets no id and no clearing time. Upserts of such records must update ips alone, or they would
// wipe a stored cleared_at.
InboundClientIps recordOf(const std::string& email, Entries entries) {
  return {.ClientEmail = email, .Ips = {MarshalClientIpEntries(entries)}};
}

// Compare-and-swap: if the row has changed meanwhile, reads it and merges again.
Result<void> mergeExistingClientIps(db::Handle& transaction, InboundClientIps& record,
                                    const Entries& incoming, std::int64_t oldest) {
  for (int attempt = 1;; ++attempt) {
    Entries merged = mergeReported(parse(record.Ips.Text), incoming, oldest);
    std::string ips = MarshalClientIpEntries(merged);
    // Nothing to write, either because the report adds nothing or because another writer has
    // stored the same list.
    if (ips == record.Ips.Text) return {};
    // Matches the row only while it still holds the text that this merge started from.
    if (TRY(transaction.Execute("UPDATE inbound_client_ips SET ips = ? WHERE id = ? AND ips = ?", ips,
                                record.Id, record.Ips.Text))) {
      // Keeps the copy equal to the row, as a later record with the same email merges into it.
      record.Ips.Text = std::move(ips);
      return {};
    }
    if (attempt == mostAttempts)
      return Fail("inbound_client_ips id={}: exhausted CAS retries merging client IPs", record.Id);
    record = TRY(db::First<InboundClientIps>(transaction, "WHERE id = ?", record.Id));
  }
}

Result<void> mergeRecord(db::Handle& transaction, Records& stored, const InboundClientIps& given,
                         std::int64_t oldest) {
  const std::string& email = given.ClientEmail;
  // The limits must apply before the insert below, which stores this list as it is.
  const Entries incoming = mergeReported({}, parse(given.Ips.Text), oldest);
  auto known = stored.find(email);
  if (known == stored.end()) {
    // A report without usable entries is worth a new row only if its clearing is recent.
    if (incoming.empty() && given.ClearedAt < oldest) return {};
    InboundClientIps record = recordOf(email, incoming);
    record.Id = TRY(db::Insert(transaction, record, "ON CONFLICT(client_email) DO NOTHING"));
    // No id means that somebody else has created the row since it was looked up, so theirs is
    // read.
    if (!record.Id) record = TRY(db::First<InboundClientIps>(transaction, byEmail, email));
    known = stored.emplace(email, std::move(record)).first;
  }
  // The clearing time only moves forward. The statement checks it once more, because the row may
  // be newer than the copy.
  if (given.ClearedAt > known->second.ClearedAt)
    TRY(db::Send(transaction, "UPDATE inbound_client_ips SET cleared_at = ? WHERE id = ? AND cleared_at < ?",
                 given.ClearedAt, known->second.Id, given.ClearedAt));
  // Needed even after the insert: if another writer's row was there first, it doesn't have these
  // entries yet.
  return mergeExistingClientIps(transaction, known->second, incoming, oldest);
}

Result<void> upsertNodeClientIps(db::Handle& transaction, const std::string& guid,
                                 const ClientIpsByEmail& seen, std::int64_t oldest) {
  // Used for both the read and the deletion, each with its own list of emails.
  const std::string ofEmails = "WHERE node_guid = ? AND " + db::In(transaction, "email");
  auto stored = TRY((transaction.QueryAs<std::unordered_map<std::string, std::string>>(
      "SELECT email, ips FROM node_client_ips " + ofEmails, guid, db::List(KeysOf(seen)))));

  std::vector<NodeClientIp> changed;
  std::vector<std::string> emptied;
  for (const auto& [email, incoming] : seen) {
    if (email.empty()) continue;
    const bool hasRow = stored.contains(email);
    Entries merged = mergeReported(hasRow ? parse(stored[email]) : Entries(), incoming, oldest);
    // Entries without an address would otherwise keep a useless row alive.
    std::erase_if(merged, [](const ClientIpEntry& entry) { return entry.IP.empty(); });
    // A row with nothing left is deleted instead of being stored with an empty list.
    if (merged.empty() && hasRow) emptied.push_back(email);
    if (merged.empty()) continue;
    // For an email without a row stored[email] is empty text, so its first list counts as changed.
    if (std::string ips = MarshalClientIpEntries(merged); ips != stored[email])
      changed.push_back({.NodeGuid = guid, .Email = email, .Ips = {std::move(ips)}});
  }
  TRY(db::InsertAll(transaction, changed, "ON CONFLICT(node_guid, email) DO UPDATE SET ips = excluded.ips"));
  if (!emptied.empty())
    TRY(db::Send(transaction, "DELETE FROM node_client_ips " + ofEmails, guid, db::List(emptied)));
  return {};
}

// Whether other panels may still return what was cleared.
bool isNeeded(const InboundClientIps& record, std::int64_t oldest) { return record.ClearedAt >= oldest; }
// Reports carry no clearing time, so a row without entries can go.
bool isNeeded(const NodeClientIp&, std::int64_t) { return false; }

// Earlier versions stored addresses alone.
Entries parseUndated(const std::string& ips, UnixMs now) {
  const Result<json::value> list = ParseJson(ips);
  const json::array* const old = list ? list->if_array() : nullptr;
  // A single element that isn't a string makes it the dated form. An empty list passes as the old
  // one and gives no entries.
  if (!old || !std::ranges::all_of(*old, &json::value::is_string)) return parse(ips);
  Entries entries;
  // Nothing tells when these were seen, so they count as seen now.
  for (const json::value& ip : *old) entries.push_back({std::string(ip.get_string()), now / 1000});
  return entries;
}

// Returns what nodes have seen since the client has this name, which others may have had before. A node goes
// on telling of somebody who is connected, while his own list has only the time when that began.
Result<Entries> seenOnNodes(db::Handle& handle, const std::string& email, UnixMs now) {
  Entries seen;
  const auto clients = TRY(db::Find<ClientRecord>(handle, "WHERE email = ?", email));
  if (clients.empty()) return seen;
  const UnixMs named = std::max(clients.front().CreatedAt, DatesOf(clients.front()).Of("email"));
  // The later limit wins. Entries from the very second of the naming may belong to a previous
  // holder and are left out: for a name given at 5000700 ms, entries count from 5001 s.
  const std::int64_t oldest = std::max(oldestAt(now), named / 1000 + 1);
  // The subquery leaves out what is filed under the GUID from this panel's settings, so that just
  // the nodes' reports remain.
  for (const NodeClientIp& row : TRY(db::Find<NodeClientIp>(
           handle, "WHERE email = ? AND node_guid NOT IN (SELECT value FROM settings WHERE key = ?)", email,
           PanelGuidKey)))
    seen = MergeClientIpEntries(seen, parse(row.Ips.Text), oldest);
  return seen;
}

// A row that has changed meanwhile is skipped until the next run.
template <class Record>
Result<void> prune(db::Handle& handle, std::int64_t oldest) {
  const std::string remove = fmt::format("DELETE FROM {} WHERE id = ? AND ips = ?", Record::Table);
  const std::string shorten = fmt::format("UPDATE {} SET ips = ? WHERE id = ? AND ips = ?", Record::Table);
  for (const Record& record : TRY(db::Find<Record>(handle, ""))) {
    const std::string& ips = record.Ips.Text;
    // Empty text is what a clearing leaves behind and counts as an empty list. Other text that
    // doesn't parse is left alone.
    const auto entries = ips.empty() ? Entries() : ListFromJson<ClientIpEntry>(ips);
    if (!entries) continue;
    Entries kept = MergeClientIpEntries(*entries, {}, oldest);
    if (kept.empty() && !isNeeded(record, oldest)) TRY(handle.Execute(remove, record.Id, ips));
    else if (kept.size() != entries->size())
      TRY(handle.Execute(shorten, MarshalClientIpEntries(kept), record.Id, ips));
  }
  return {};
}

// Returns, for each address, the GUID of the panel that saw it last.
std::unordered_map<std::string, std::string> attribution(db::Handle& handle, const std::string& email,
                                                         UnixMs now) {
  // Times start at 0, and a later row must have a greater time to take over an address. If the
  // query fails, addresses are shown without a node.
  std::unordered_map<std::string, std::pair<std::int64_t, std::string>> latest;
  for (const NodeClientIp& row :
       db::Find<NodeClientIp>(handle, "WHERE email = ?", email).value_or(std::vector<NodeClientIp>()))
    for (const ClientIpEntry& entry : freshEntries(row.Ips, now))
      if (auto& [time, guid] = latest[entry.IP]; entry.Timestamp > time) {
        time = entry.Timestamp;
        guid = row.NodeGuid;
      }
  std::unordered_map<std::string, std::string> guids;
  for (auto& [ip, seen] : latest) guids[ip] = std::move(seen.second);
  return guids;
}

// Returns the names of nodes by EffectiveNodeGuid.
std::unordered_map<std::string, std::string> nodeNames(db::Handle& handle, const std::string& ownGuid) {
  const auto nodes = db::Find<Node>(handle, "").value_or(std::vector<Node>());
  // Found from all nodes up front, because the key of each node depends on whether others share
  // its GUID.
  const std::vector<std::string> ambiguous = AmbiguousNodeGuids(nodes, ownGuid);
  std::unordered_map<std::string, std::string> names;
  for (const Node& node : nodes) names[EffectiveNodeGuid(node, ambiguous)] = node.Name;
  return names;
}

}  // namespace

// The map holds each address once and orders the result by address, so the order of the input
// doesn't matter to callers that compare the stored text. With oldest at 95, stored a@100 and
// incoming a@90 and b@120 give a@100 and b@120.
std::vector<ClientIpEntry> MergeClientIpEntries(const Entries& stored, const Entries& incoming,
                                                std::int64_t oldest) {
  std::map<std::string, std::int64_t> seen;
  for (const ClientIpEntry& entry : stored)
    if (entry.Timestamp >= oldest) seen[entry.IP] = entry.Timestamp;
  for (const ClientIpEntry& entry : incoming) {
    if (entry.Timestamp < oldest) continue;
    // try_emplace leaves a known time as it is, so that the later of the two can be picked.
    std::int64_t& last = seen.try_emplace(entry.IP, entry.Timestamp).first->second;
    last = std::max(last, entry.Timestamp);
  }
  Entries merged;
  for (const auto& [ip, last] : seen) merged.push_back({ip, last});
  return merged;
}

Result<std::vector<InboundClientIps>> GetAllInboundClientIps(db::Handle& handle) {
  return db::Find<InboundClientIps>(handle, "");
}

// client_id in node_client_traffics is the id of a row in client_traffics, not of one in clients.
Result<std::vector<std::string>> NodeHostedEmails(db::Handle& handle, std::int64_t nodeId) {
  return handle.Query<std::string>(
      "SELECT email FROM client_traffics WHERE id IN (SELECT client_id FROM node_client_traffics WHERE "
      "node_id "
      "= ?)",
      nodeId);
}

Result<std::vector<InboundClientIps>> GetNodeInboundClientIps(db::Handle& handle, std::int64_t nodeId) {
  return db::Find<InboundClientIps>(handle,
                                    "WHERE client_email IN (SELECT email FROM client_traffics WHERE id IN "
                                    "(SELECT client_id FROM node_client_traffics WHERE node_id = ?))",
                                    nodeId);
}

Result<Entries> GetSeenClientIps(db::Handle& handle, const std::string& email, UnixMs now) {
  Entries own;
  std::int64_t clearedAt = 0;
  // Runs at most once, as there is one record per email.
  for (const auto& [name, record] : TRY(findRecords(handle, {email}))) {
    own = parseUndated(record.Ips.Text, now);
    // A clearing dated ahead of now would hide everything seen until then, so it is ignored.
    if (record.ClearedAt <= now / 1000) clearedAt = record.ClearedAt;
  }
  // The second of the clearing is hidden, too: after a clearing at 1000, entries count from 1001.
  // Without one the limit is 0, so the panel's own list is shown regardless of age, while
  // seenOnNodes still applies the lifetime.
  const std::int64_t oldest = clearedAt > 0 ? clearedAt + 1 : 0;
  return MergeClientIpEntries(MergeClientIpEntries({}, own, oldest), TRY(seenOnNodes(handle, email, now)),
                              oldest);
}

std::span<const Field> ClientIpInfo::Fields() {
  static constexpr Field fields[] = {Key<&ClientIpInfo::IP>("ip"), Key<&ClientIpInfo::Time>("time"),
                                     Key<&ClientIpInfo::Node>("node")};
  return fields;
}

std::vector<ClientIpInfo> GetClientIpsWithNodes(db::Handle& handle, const std::string& email,
                                                const std::string& ownGuid, UnixMs now,
                                                const TimeZone& zone) {
  const Entries entries = GetSeenClientIps(handle, email, now).value_or(Entries());
  const auto guids = attribution(handle, email, now);
  const auto names = nodeNames(handle, ownGuid);
  std::vector<ClientIpInfo> infos;
  for (const ClientIpEntry& entry : entries) {
    if (entry.IP.empty()) continue;
    ClientIpInfo& info = infos.emplace_back(ClientIpInfo{.IP = entry.IP});
    if (entry.Timestamp > 0) info.Time = FormatTime(entry.Timestamp * 1000, zone);
    const auto guid = guids.find(entry.IP);
    // Node stays empty when this panel saw the address last or when there is no recent report of
    // it.
    if (guid == guids.end() || guid->second == ownGuid) continue;
    if (const auto name = names.find(guid->second); name != names.end()) info.Node = name->second;
  }
  return infos;
}

Result<ClientIpsByGuid> GetClientIpsByGuid(db::Handle& handle, UnixMs now) {
  ClientIpsByGuid byGuid;
  for (const NodeClientIp& row :
       TRY(db::Find<NodeClientIp>(handle, "WHERE node_guid <> '' AND email <> ''"))) {
    auto entries = freshEntries(row.Ips, now);
    // Skipped first, because the subscripts below would create an empty list for the panel.
    if (entries.empty()) continue;
    SortClientIpEntries(entries);
    byGuid[row.NodeGuid][row.Email] = std::move(entries);
  }
  return byGuid;
}

Result<void> RecordLocalClientIps(db::Database& database, const std::string& guid,
                                  const ClientIpsByEmail& seen, UnixMs now) {
  // Reports are filed by GUID, so without one there is no place for them.
  if (guid.empty() || seen.empty()) return {};
  return database.Transaction(
      [&](db::Handle& transaction) { return upsertNodeClientIps(transaction, guid, seen, oldestAt(now)); });
}

Result<void> ReviseClientIps(db::Database& database, const ClientIpsByEmail& seen,
                             const std::vector<std::string>& gone, const ReviseIps& revise) {
  std::vector<InboundClientIps> firsts;
  TRY(database.Transaction([&](db::Handle& transaction) -> Result<void> {
    // The lock comes before the lists are read, so that on PostgreSQL no other writer can change
    // them between revise and the update.
    const Records stored = TRY(lockRecords(transaction, KeysOf(seen)));
    std::vector<InboundClientIps> changed;
    for (const auto& [email, entries] : seen) {
      const auto known = stored.find(email);
      // There is no stored list to revise, so the entries are kept as they are and inserted after
      // the transaction.
      if (known == stored.end()) {
        firsts.push_back(recordOf(email, entries));
        continue;
      }
      InboundClientIps revised = recordOf(email, revise(email, parse(known->second.Ips.Text)));
      if (revised.Ips.Text != known->second.Ips.Text) changed.push_back(std::move(revised));
    }
    // These rows were found above, so the insert acts as one update of many rows. It sets ips
    // alone, which preserves cleared_at.
    TRY(db::InsertAll(transaction, changed, "ON CONFLICT(client_email) DO UPDATE SET ips = excluded.ips"));
    return gone.empty() ? Result<void>() : DelClientIPs(transaction, gone);
  }));
  // Inside the transaction, the new rows would be locked out of order.
  return db::InsertAll(database, firsts, "ON CONFLICT(client_email) DO NOTHING");
}

Result<void> MergeInboundClientIps(db::Database& database, std::vector<InboundClientIps> records,
                                   UnixMs now) {
  // Rows are locked in the order of their emails, so that concurrent merges can't deadlock.
  std::ranges::sort(records, {}, &InboundClientIps::ClientEmail);
  std::vector<std::string> emails;
  for (InboundClientIps& record : records) {
    emails.push_back(record.ClientEmail);
    if (record.ClearedAt > now / 1000) record.ClearedAt = 0;  // the other panel's clock is ahead
  }
  return database.Transaction([&](db::Handle& transaction) -> Result<void> {
    // Shared by all records, so that a second one for the same email builds on the result of the
    // first.
    Records stored = TRY(findRecords(transaction, emails));
    for (const InboundClientIps& record : records)
      if (!record.ClientEmail.empty() && (!record.Ips.Text.empty() || record.ClearedAt > 0))
        TRY(mergeRecord(transaction, stored, record, oldestAt(now)));
    return {};
  });
}

// The row stays as a marker. Deleting it would lose cleared_at, by which GetSeenClientIps hides
// older entries that merges or nodes bring back.
Result<void> ClearClientIps(db::Handle& handle, const std::string& email, UnixMs now) {
  return db::Insert(handle, InboundClientIps{.ClientEmail = email, .ClearedAt = now / 1000},
                    "ON CONFLICT(client_email) DO UPDATE SET ips = '', cleared_at = excluded.cleared_at");
}

Result<void> PruneStaleClientIps(db::Handle& handle, UnixMs now) {
  TRY(prune<InboundClientIps>(handle, oldestAt(now)));
  return prune<NodeClientIp>(handle, oldestAt(now));
}

Result<void> UpdateClientIPs(Write& write, const std::string& old, const std::string& email) {
  // Without this check the deletion below would remove the very row that is to keep its name.
  if (old == email) return {};
  // An email can have one row, so a leftover under the new name must go before the old row takes
  // it.
  TRY(DelClientIPs(write, {email}));
  return db::Send(write, "UPDATE inbound_client_ips SET client_email = ? WHERE client_email = ?", email, old);
}

// Leaves node_client_ips alone; entries there go when they expire.
Result<void> DelClientIPs(db::Handle& handle, const std::vector<std::string>& emails) {
  return handle.Execute("DELETE FROM inbound_client_ips WHERE " + db::In(handle, "client_email"),
                        db::List(emails));
}

}  // namespace store
