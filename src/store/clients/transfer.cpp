#include "store/clients/transfer.h"

#include <unordered_set>

#include "db/expressions.h"
#include "db/record.h"
#include "model/clients/rows.h"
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
  std::unordered_map<std::int64_t, std::string> keys;
  for (const ClientInbound& link : links) {
    if (!withPasswords.contains(link.InboundId)) continue;
    std::string& key = keys.try_emplace(link.ClientId, link.PasswordOverride).first->second;
    if (key != link.PasswordOverride) key.clear();
  }
  std::erase_if(keys, [](const auto& client) { return client.second.empty(); });
  return keys;
}

}  // namespace

Result<std::vector<ClientCreatePayload>> ExportClients(db::Database& database) {
  std::vector<ClientCreatePayload> payloads;
  TRY(database.Snapshot([&](db::Handle& handle) -> Result<void> {
    std::unordered_map<std::int64_t, ClientCreatePayload*> byId;
    std::unordered_map<std::string, ClientCreatePayload*> byEmail;
    const auto records = TRY(db::Find<ClientRecord>(handle, "ORDER BY id"));
    payloads.reserve(records.size());
    for (const ClientRecord& record : records) {
      ClientCreatePayload& payload = payloads.emplace_back(
          ClientCreatePayload{.Client = ToClient(record), .LimitHwid = record.LimitHwid});
      byId[record.Id] = byEmail[record.Email] = &payload;
    }
    const auto links = TRY(db::Find<ClientInbound>(handle, "ORDER BY inbound_id DESC"));
    for (const ClientInbound& link : links)
      if (const auto payload = byId.find(link.ClientId); payload != byId.end()) {
        payload->second->InboundIds.insert(payload->second->InboundIds.begin(), link.InboundId);
        if (!link.FlowOverride.empty()) payload->second->Client.Flow = link.FlowOverride;
      }
    for (auto& [id, key] : TRY(onlyKeys(handle, links)))
      if (const auto payload = byId.find(id); payload != byId.end())
        payload->second->Client.Password = std::move(key);
    for (const ClientTraffic& traffic : TRY(db::Find<ClientTraffic>(handle, "")))
      if (const auto payload = byEmail.find(traffic.Email); payload != byEmail.end())
        payload->second->Traffic = portable(traffic);
    return {};
  }));
  return payloads;
}

Result<void> RestoreTraffic(Write& write, const std::vector<ClientCreatePayload>& clients) {
  std::vector<std::string> emails;
  std::vector<Client> unattached;
  json::array rows;
  for (const auto& [client, inboundIds, limitHwid, traffic] : clients) {
    if (!traffic) continue;
    emails.push_back(client.Email);
    if (inboundIds.empty()) unattached.push_back(client);
    rows.push_back(json::array{client.Email, ClampCounter(traffic->Up), ClampCounter(traffic->Down),
                               traffic->ResetCount, traffic->LastOnline, traffic->LastSubFetch});
  }
  if (emails.empty()) return {};
  TRY(AddClientStats(write, 0, unattached));
  TRY(AdjustGroupBaselinesForRemovedTraffic(write, emails));
  TRY(write.Execute(
      "UPDATE client_traffics SET up = given.up, down = given.down, reset_count = given.renewals, "
      "last_online = given.online, last_sub_fetch = given.fetched FROM " +
          db::Given(write, "email", {"up", "down", "renewals", "online", "fetched"}) +
          " WHERE client_traffics.email = given.email",
      CompactJson(rows)));
  return AdjustGroupBaselinesForRestoredTraffic(write, emails);
}

Result<std::vector<ClientRecord>> ClientsWithoutInbound(db::Handle& handle) {
  return db::Find<ClientRecord>(handle,
                                "WHERE id NOT IN (SELECT client_id FROM client_inbounds) ORDER BY id");
}

}  // namespace store
