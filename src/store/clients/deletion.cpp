/*
 * Deletes clients together with the rows that hang on them. MakeWayFor and DeleteUnattached choose
 * clients by email or subscription id and delete them at once, whereas MarkSyncOrphans only stamps
 * sync_orphaned_at, and ReapSyncOrphans collects the stamped ones later. These four touch only
 * clients for whom isAttached is false. The deletion itself is left to DeleteClientRecords, which
 * doesn't check that.
 */
#include "store/clients/deletion.h"

#include <unordered_map>
#include <unordered_set>

#include "base/logging/logger.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"
#include "store/directory/attachments.h"
#include "store/directory/rows.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/ips.h"
#include "store/traffic/rows.h"

namespace store {
namespace {

// 900,000 ms: a client stamped at 1,000,000 is ripe from 1,900,000 on.
constexpr UnixMs ripeAfter = 15 * 60'000;
constexpr int most = 400;  // clients for each write, so that other writes get their turn

constexpr const char* isAttached = "EXISTS (SELECT 1 FROM client_inbounds WHERE client_id = clients.id)";

// Returns orphans whose grace period is over. The write that deletes them asks again, because one may have
// been attached meanwhile.
Result<std::vector<ClientRecord>> ripe(db::Handle& handle, UnixMs now) {
  // An unstamped client has 0, which is older than the deadline, so the first condition has to
  // shut it out.
  return db::Find<ClientRecord>(
      handle,
      fmt::format("WHERE sync_orphaned_at > 0 AND sync_orphaned_at <= ? AND NOT {} ORDER BY id LIMIT ?",
                  isAttached),
      now - ripeAfter, most);
}

}  // namespace

Result<void> DeleteClientRecords(Write& write, const std::vector<ClientRecord>& clients,
                                 TrafficData traffic) {
  std::vector<std::string> emails;
  std::vector<std::string> subIds;
  std::vector<std::int64_t> ids;
  for (const ClientRecord& client : clients) {
    ids.push_back(client.Id);
    // The ids come from the records as passed, not from the table, so a caller can spare devices
    // by clearing SubID, as MakeWayFor does.
    subIds.push_back(client.SubID);
    // A client without an email is still deleted by id, but an empty email in this list could
    // match rows that aren't his.
    if (!client.Email.empty()) emails.push_back(client.Email);
  }
  if (traffic == TrafficData::Deleted) {
    TRY(DelClientStats(write, emails));
    TRY(DelClientIPs(write, emails));
  } else {
    TRY(AdjustGroupBaselinesForRemovedTraffic(write, emails));
    TRY(MarkAsImported(write, emails));  // or nodes and masters would take the next of his name for him
    // Whoever gets his name next is neither over with him, nor let in again as soon as his limits allow it.
    TRY(db::Send(write,
                 "UPDATE client_traffics SET enable = FALSE, ended_by = '', switched_off = FALSE, total = 0, "
                 "expiry_time = 0 WHERE " +
                     db::In(write, "email"),
                 db::List(emails)));
  }
  TRY(db::Send(write, "DELETE FROM node_pending_resets WHERE " + db::In(write, "email"), db::List(emails)));
  for (const char* table : {"client_inbounds", "client_external_links"})
    TRY(db::Send(write, fmt::format("DELETE FROM {} WHERE ", table) + db::InNumbers(write, "client_id"),
                 db::List(ids)));
  TRY(db::Send(write, "DELETE FROM clients WHERE " + db::InNumbers(write, "id"), db::List(ids)));
  return DeleteLostDevices(write, subIds);
}

Result<void> MarkSyncOrphans(Write& write, const std::vector<std::string>& emails) {
  if (emails.empty()) return {};
  return db::Send(
      write,
      fmt::format("UPDATE clients SET sync_orphaned_at = ? WHERE sync_orphaned_at = 0 AND {} AND NOT {}",
                  db::In(write, "email"), isAttached),
      write.Now, db::List(emails));
}

Result<void> DeleteUnattached(Write& write, const std::vector<std::string>& emails) {
  if (emails.empty()) return {};
  const auto clients = TRY(db::Find<ClientRecord>(
      write, fmt::format("WHERE {} AND NOT {}", db::In(write, "email"), isAttached), db::List(emails)));
  return clients.empty() ? Result<void>() : DeleteClientRecords(write, clients, TrafficData::Deleted);
}

Result<void> MakeWayFor(Write& write, const std::vector<Client>& newcomers) {
  if (newcomers.empty()) return {};
  std::vector<std::string> emails;
  std::unordered_set<std::string> subIds;
  std::unordered_map<std::string, std::string> people;  // subscription ids by email
  for (const Client& client : newcomers) {
    emails.push_back(client.Email);
    // An empty id would match every unattached client that has none.
    if (!client.SubID.empty()) subIds.insert(client.SubID);
    people[client.Email] = client.SubID;
  }
  // The query casts a wide net, by folded email or by subscription id, and the erase below takes
  // the newcomers themselves out again. For a newcomer ann with s1, a stored ann with s1 stays,
  // while ann with s2 and bob with s1 are deleted.
  const std::string condition = fmt::format("WHERE ({} OR {}) AND NOT {}", FoldedEmailIn(write, "email"),
                                            db::In(write, "sub_id"), isAttached);
  auto others = TRY(db::Find<ClientRecord>(write, condition, FoldedEmailList(emails),
                                           db::List(std::vector(subIds.begin(), subIds.end()))));
  std::erase_if(others, [&](const ClientRecord& other) {
    const auto newcomer = people.find(other.Email);
    return newcomer != people.end() && newcomer->second == other.SubID;
  });
  if (others.empty()) return {};
  for (ClientRecord& other : others)
    if (subIds.contains(other.SubID)) other.SubID.clear();  // the newcomer keeps the devices
  return DeleteClientRecords(write, others, TrafficData::Deleted);
}

Result<std::int64_t> ReapSyncOrphans(db::Database& database, Writer& writer, UnixMs now) {
  std::int64_t reaped = 0;
  // The first look needs no write, so a pass without orphans doesn't occupy the writer. 900
  // orphans take batches of 400, 400 and 100, and a fourth look finds none.
  while (!TRY(ripe(database, now)).empty()) {
    const auto count = TRY(writer.Run([&](Write& write) -> Result<std::size_t> {
      const auto orphans = TRY(ripe(write, now));
      TRY(DeleteClientRecords(write, orphans, TrafficData::Deleted));
      return orphans.size();
    }));
    reaped += static_cast<std::int64_t>(count);
    // Zero if the orphans were attached or deleted between the look and the write; the loop then
    // looks again.
    if (count) logger::Info("reaped {} client(s) confirmed removed on their node", count);
  }
  return reaped;
}

}  // namespace store
