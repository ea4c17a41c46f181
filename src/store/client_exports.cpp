#include "store/client_exports.h"

#include "db/expressions.h"
#include "db/record.h"
#include "model/client_inbound.h"
#include "store/client_traffics.h"
#include "store/groups.h"

namespace store {
namespace {

ClientPortableTraffic portable(const ClientTraffic& traffic) {
  return {.Up = traffic.Up,
          .Down = traffic.Down,
          .ResetCount = traffic.ResetCount,
          .LastOnline = traffic.LastOnline,
          .LastSubFetch = traffic.LastSubFetch};
}

// From elsewhere may come anything.
std::int64_t counter(std::int64_t value) { return std::clamp<std::int64_t>(value, 0, db::LargestCounter); }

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
    for (const auto& link : TRY(db::Find<ClientInbound>(handle, "ORDER BY inbound_id DESC")))
      if (const auto payload = byId.find(link.ClientId); payload != byId.end()) {
        payload->second->InboundIds.insert(payload->second->InboundIds.begin(), link.InboundId);
        if (!link.FlowOverride.empty()) payload->second->Client.Flow = link.FlowOverride;
      }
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
  for (const ClientCreatePayload& payload : clients) {
    if (!payload.Traffic) continue;
    emails.push_back(payload.Client.Email);
    if (payload.InboundIds.empty()) unattached.push_back(payload.Client);
  }
  TRY(AddClientStats(write, 0, unattached));
  for (const ClientCreatePayload& payload : clients)
    if (const auto& traffic = payload.Traffic)
      TRY(
          write.Execute("UPDATE client_traffics SET up = ?, down = ?, reset_count = ?, last_online = ?, "
                        "last_sub_fetch = ? WHERE email = ?",
                        counter(traffic->Up), counter(traffic->Down), traffic->ResetCount,
                        traffic->LastOnline, traffic->LastSubFetch, payload.Client.Email));
  return AdjustGroupBaselinesForRestoredTraffic(write, emails);
}

Result<std::vector<ClientRecord>> ClientsWithoutInbound(db::Handle& handle) {
  return db::Find<ClientRecord>(handle,
                                "WHERE id NOT IN (SELECT client_id FROM client_inbounds) ORDER BY id");
}

}  // namespace store
