/*
 * Gathers clients with their attachments and traffic for an export, and writes imported traffic
 * back. ExportClients loads the records first and indexes them by id and by email, then fills in
 * inbounds, flow, password and traffic from the other tables through those indexes. RestoreTraffic
 * goes the other way for the counters alone: it builds rows from the payloads and upserts them
 * between two adjustments of the group baselines.
 */
#include "store/clients/transfer.h"

#include <unordered_set>

#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"
#include "model/clients/rows.h"
#include "model/clients/shared.h"
#include "model/protocols/credentials.h"
#include "store/traffic/counters.h"
#include "store/traffic/group_totals.h"
#include "store/traffic/rows.h"

namespace store {
namespace {

ClientPortableTraffic portable(const ClientTraffic& traffic) {
  return {.Up = traffic.Up,
          .Down = traffic.Down,
          .ResetCount = traffic.ResetCount,
          .LastOnline = traffic.LastOnline,
          .LastSubFetch = traffic.LastSubFetch};
}

// Returns the Shadowsocks 2022 keys, by client id, of those clients that have one key and no password
// elsewhere. An exported client has room for one.
Result<std::unordered_map<std::int64_t, std::string>> onlyKeys(db::Handle& handle,
                                                               const std::vector<ClientInbound>& links) {
  std::unordered_set<std::int64_t> withPasswords;
  for (const auto& [id, protocol] :
       TRY((handle.Query<std::int64_t, std::string>("SELECT id, protocol FROM inbounds"))))
    if (NeedsPassword(protocol)) withPasswords.insert(id);
  // An entry holds the key seen so far, or "" once the client is ruled out.
  std::unordered_map<std::int64_t, std::string> keys;
  for (const ClientInbound& link : links) {
    if (!withPasswords.contains(link.InboundId)) continue;
    // try_emplace stores the first link's key and leaves a later one to be compared. "k1" and "k1"
    // stay "k1", while "k1" and "k2" become "". An empty entry never recovers: a further "k1"
    // differs from it and clears it again. A link without an override starts or makes it empty as
    // well, as that client uses his ordinary password there.
    std::string& key = keys.try_emplace(link.ClientId, link.PasswordOverride).first->second;
    if (key != link.PasswordOverride) key.clear();
  }
  std::erase_if(keys, [](const auto& client) { return client.second.empty(); });
  return keys;
}

}  // namespace

Result<std::vector<ExportedInbound>> DescribeInbounds(db::Handle& handle) {
  std::vector<ExportedInbound> inbounds;
  for (auto& [id, tag, protocol, port] :
       TRY((handle.Query<std::int64_t, std::string, std::string, std::int64_t>(
           "SELECT id, tag, protocol, port FROM inbounds ORDER BY id"))))
    inbounds.push_back({id, std::move(tag), std::move(protocol), port});
  return inbounds;
}

Result<std::vector<ExportedClient>> ExportClients(db::Database& database) {
  std::vector<ExportedClient> clients;
  // The tables are read in one snapshot, so that the links and traffic match the records they are
  // joined with here.
  TRY(database.Snapshot([&](db::Handle& handle) -> Result<void> {
    std::unordered_map<std::int64_t, ExportedClient*> byId;
    std::unordered_map<std::string, ExportedClient*> byEmail;
    const auto records = TRY(db::Find<ClientRecord>(handle, "ORDER BY id"));
    // The maps below keep pointers into this vector. Reserving room for one client per record
    // prevents a reallocation that would leave them dangling.
    clients.reserve(records.size());
    for (const ClientRecord& record : records) {
      ExportedClient& client = clients.emplace_back();
      client.Client = ToClient(record);
      client.LimitHwid = record.LimitHwid;
      byId[record.Id] = byEmail[record.Email] = &client;
    }
    std::unordered_map<std::int64_t, ExportedInbound> inbounds;
    for (ExportedInbound& inbound : TRY(DescribeInbounds(handle))) inbounds[inbound.Id] = std::move(inbound);
    // Descending order serves two purposes. Inserting at the front then yields ascending ids, and
    // the flow written last is that of the lowest inbound that has one. Links to 7, 4 and 2 give
    // the ids 2, 4, 7 and the flow of 2, or that of 4 if 2 has no override.
    const auto links = TRY(db::Find<ClientInbound>(handle, "ORDER BY inbound_id DESC"));
    for (const ClientInbound& link : links)
      if (const auto found = byId.find(link.ClientId); found != byId.end()) {
        ExportedClient& client = *found->second;
        client.InboundIds.insert(client.InboundIds.begin(), link.InboundId);
        client.Inbounds.insert(client.Inbounds.begin(), inbounds[link.InboundId]);
        if (!link.FlowOverride.empty()) client.Client.Flow = link.FlowOverride;
      }
    // Such a key replaces the password from the record, which none of the client's password
    // inbounds uses.
    for (auto& [id, key] : TRY(onlyKeys(handle, links)))
      if (const auto client = byId.find(id); client != byId.end())
        client->second->Client.Password = std::move(key);
    // Traffic is tied to clients by email, not by id. A row whose email has no client is passed
    // over.
    for (const ClientTraffic& traffic : TRY(db::Find<ClientTraffic>(handle, "")))
      if (const auto client = byEmail.find(traffic.Email); client != byEmail.end()) {
        client->second->Traffic = portable(traffic);
        // Applies just to those whom limits have ended. A client who is disabled for another
        // reason is exported as disabled.
        if (IsEndedByLimits(traffic)) client->second->Client.Enable = true;
      }
    return {};
  }));
  return clients;
}

Result<void> RestoreTraffic(Write& write, const std::vector<ClientCreatePayload>& clients) {
  std::vector<ClientTraffic> rows;
  std::vector<std::string> emails;
  for (const ClientCreatePayload& payload : clients) {
    // A payload without traffic adds neither a row nor an email, so the steps below leave that
    // client alone.
    if (!payload.Traffic) continue;
    const ClientPortableTraffic& traffic = *payload.Traffic;
    ClientTraffic& row = rows.emplace_back(ClientTraffic{.Email = payload.Client.Email,
                                                         .Up = ClampCounter(traffic.Up),
                                                         .Down = ClampCounter(traffic.Down),
                                                         .ResetCount = traffic.ResetCount,
                                                         .LastOnline = traffic.LastOnline,
                                                         .LastSubFetch = traffic.LastSubFetch});
    // The limits come from the client itself, as the portable traffic has only counters and times.
    CopyLimits(payload.Client, row);
    emails.push_back(row.Email);
  }
  TRY(DelStatsOfStrangers(write, emails));
  // Has to precede the upsert, while counters that a row with this email may already have are
  // still there. Its counterpart at the end follows once the new ones are stored.
  TRY(AdjustGroupBaselinesForRemovedTraffic(write, emails));
  // An existing row gets the imported counters and times in place of its own, not added to them.
  // Its other columns, the limits included, stay as they were, since the update doesn't name them.
  TRY(db::InsertAll(write, rows,
                    "ON CONFLICT(email) DO UPDATE SET up = excluded.up, down = excluded.down, "
                    "reset_count = excluded.reset_count, last_online = excluded.last_online, "
                    "last_sub_fetch = excluded.last_sub_fetch"));
  TRY(MarkAsImported(write, emails));
  return AdjustGroupBaselinesForRestoredTraffic(write, emails);
}

Result<std::vector<ClientRecord>> ClientsWithoutInbound(db::Handle& handle) {
  return db::Find<ClientRecord>(handle,
                                "WHERE id NOT IN (SELECT client_id FROM client_inbounds) ORDER BY id");
}

}  // namespace store
