#include "changes/clients/directory.h"

#include "base/random.h"
#include "base/text.h"
#include "changes/clients/fanout.h"
#include "changes/clients/targets.h"
#include "db/record.h"
#include "model/client_rules.h"
#include "store/client_ips.h"
#include "store/client_names.h"
#include "store/client_renames.h"
#include "store/client_traffics.h"
#include "store/clients.h"
#include "store/devices.h"
#include "store/inbound_clients.h"
#include "store/node_marks.h"

namespace changes {
namespace {

using Ids = std::vector<std::int64_t>;

Result<std::optional<ClientRecord>> findRecord(db::Handle& handle, const std::string& email) {
  auto record = store::GetRecordByEmail(handle, email);
  if (record) return *std::move(record);
  if (record.error().Is(db::NotFound)) return std::nullopt;
  return tl::unexpected(std::move(record).error());
}

Result<ClientRecord> getRecord(db::Handle& handle, const std::string& email) {
  if (email.empty()) return Fail("client email is required\n");
  return store::GetRecordByEmail(handle, email);
}

Result<void> checkAndNormalise(Client& client) {
  TRY(ValidateClientFields(client));
  NormalizeClientTrafficReset(client);
  client.ClientHostRuleIds = NormalizeClientHostRuleIds(client.ClientHostRuleIds);
  return {};
}

bool contains(const Ids& ids, std::int64_t id) { return std::ranges::find(ids, id) != ids.end(); }

Ids common(Ids ids, const Ids& others) {
  std::erase_if(ids, [&](std::int64_t id) { return !contains(others, id); });
  return ids;
}

Result<void> prepare(Targets& targets, const Ids& inboundIds, Client& client,
                     const std::optional<Client>& stored = {}) {
  for (const std::int64_t id : inboundIds)
    if (const auto prepared = targets.Prepare(id, client, stored); !prepared)
      return Wrap(prepared.error(), "inbound {}", id);
  return {};
}

// Deleting from an inbound that is gone is done.
Result<void> unlessGone(const Result<void>& done) {
  if (!done && done.error().Is(db::NotFound)) return {};
  return done;
}

// A client on several tunnels has keys and addresses of its own on each.
Client formOn(std::int64_t inboundId, std::size_t tunnels, Client client) {
  if (tunnels < 2 || client.AllowedIPsByInbound.contains(inboundId)) return client;
  client.AllowedIPs.clear();
  client.PrivateKey = client.PublicKey = client.PreSharedKey = "";
  return client;
}

// The directory takes over from inbounds what they say, but not that they say nothing.
Result<void> saveRecord(store::Write& write, std::int64_t id, const Client& client, bool hasNoInbound) {
  ClientRecord record = TRY(store::GetRecordByID(write, id));
  const ClientRecord form = ToRecord(client);
  if (hasNoInbound) store::ApplyClientRecordMerge(record, form);
  record.Email = client.Email;
  record.Reverse = form.Reverse;
  record.Group = form.Group;
  record.AdTag = form.AdTag;
  record.Enable = form.Enable;
  if (form.ClientHostRuleIds) record.ClientHostRuleIds = form.ClientHostRuleIds;
  record.UpdatedAt = write.Now;
  TRY(db::Save(write, record));
  return {};
}

}  // namespace

Directory::Directory(db::Database& database, store::Writer& writer, InboundClients& inbounds,
                     store::ClientTombstones& tombstones)
    : database_(database), writer_(writer), inbounds_(inbounds), tombstones_(tombstones) {}

Result<void> Directory::Create(ClientCreatePayload payload) {
  Client& client = payload.Client;
  TRY(checkAndNormalise(client));
  if (payload.InboundIds.empty()) return Fail("at least one inbound is required\n");
  if (client.SubID.empty()) client.SubID = NewUuid();
  const auto names = TRY(store::ClientNames::Find(database_, {client.Email}, {client.SubID}));
  if (const ClientRecord* holder = names.HolderOf(client.Email)) {
    if (holder->Email != client.Email || holder->SubID != client.SubID)
      return Fail("email already in use: {}\n", client.Email);
    KeepCredentials(client, *holder);
  }
  if (names.IsSubIdOfOthers(client.SubID, client.Email))
    return Fail("subId already in use: {}\n", client.SubID);

  TRY(join(payload.InboundIds, client));
  return Partly(writer_.Run([&](store::Write& write) {
    return store::SetClientLimitHwids(write, {{client.Email, payload.LimitHwid}});
  }));
}

Result<void> Directory::join(const Ids& inboundIds, Client& client) {
  Targets targets = TRY(Targets::Find(database_, inboundIds));
  TRY(prepare(targets, inboundIds, client));
  return OnAllInbounds(
      inboundIds,
      [&](std::int64_t id) -> Result<void> {
        TRY(inbounds_.AddInboundClient(id, {client}));
        return {};
      },
      targets.AtOnce());
}

Result<void> Directory::AttachByEmail(const std::string& email, const Ids& inboundIds) {
  const ClientRecord record = TRY(getRecord(database_, email));
  const Ids attached = TRY(store::GetInboundIdsForRecord(database_, record.Id));
  Client client = ToClient(record);
  client.Flow = TRY(store::EffectiveFlow(database_, record.Id));
  // Addresses of a client without a tunnel are left over from an earlier one.
  if (TRY(Targets::Find(database_, attached)).CountTunnels(attached) == 0) client.AllowedIPs.clear();
  Ids further = inboundIds;
  std::erase_if(further, [&](std::int64_t id) { return contains(attached, id); });
  return join(further, client);
}

Result<void> Directory::DetachByEmailMany(const std::string& email, const Ids& inboundIds) {
  const ClientRecord record = TRY(getRecord(database_, email));
  const Ids attached = TRY(store::GetInboundIdsForRecord(database_, record.Id));
  return OnAllInbounds(common(inboundIds, attached), [&](std::int64_t id) {
    return inbounds_.DelInboundClients(id, {email}, {.KeepsTraffic = true, .CutsConnections = true});
  });
}

Result<void> Directory::complete(const ClientRecord& stored, Client& client) {
  TRY(checkAndNormalise(client));
  if (client.SubID.empty()) client.SubID = stored.SubID;
  if (client.SubID.empty()) client.SubID = NewUuid();
  KeepCredentials(client, stored);
  const auto names = TRY(store::ClientNames::Find(database_, {client.Email}, {client.SubID}));
  const ClientRecord* holder = names.HolderOf(client.Email);
  if (holder && holder->Id != stored.Id) return Fail("Duplicate email: {}\n", client.Email);
  if (client.SubID != stored.SubID && names.IsSubIdOfOthers(client.SubID, stored.Email))
    return Fail("Duplicate subId: {}\n", client.SubID);
  return {};
}

Result<void> Directory::UpdateByEmail(const std::string& email, Update update) {
  const ClientRecord stored = TRY(getRecord(database_, email));
  Client& client = update.Client;
  TRY(complete(stored, client));

  const Ids attached = TRY(store::GetInboundIdsForRecord(database_, stored.Id));
  Targets targets = TRY(Targets::Find(database_, attached));
  const Ids existing = targets.Existing(attached);
  const Ids wanted = update.InboundIds.empty() ? existing : common(existing, update.InboundIds);
  // Inbounds and directory know each other's clients by email, so a new one counts everywhere.
  const Ids& changing = client.Email == email ? wanted : existing;
  TRY(prepare(targets, changing, client, ToClient(stored)));

  TRY(OnAllInbounds(changing, [&](std::int64_t id) {
    return inbounds_.UpdateInboundClient(id, email, [&](Client current) {
      if (contains(wanted, id)) return formOn(id, targets.CountTunnels(wanted), client);
      current.Email = client.Email;
      current.SubID = client.SubID;
      return current;
    });
  }));
  return Partly(writer_.Run([&](store::Write& write) -> Result<void> {
    for (const std::int64_t id : attached)
      if (!contains(existing, id)) TRY(store::DetachInbound(write, id));
    if (changing.empty()) TRY(store::RenameClientRows(write, 0, email, client));
    TRY(saveRecord(write, stored.Id, client, changing.empty()));
    for (const auto& [id, place] : targets.Places()) TRY(store::MarkNodeDirty(write, place.NodeID));
    if (!update.LimitHwid) return {};
    return store::SetClientLimitHwids(write, {{client.Email, *update.LimitHwid}});
  }));
}

Result<void> Directory::DeleteByEmail(const std::string& email, bool keepsTraffic) {
  if (email.empty()) return Fail("client email is required\n");
  const auto record = TRY(findRecord(database_, email));
  if (!record) return deleteUnlisted(email, keepsTraffic);
  tombstones_.Add({email});
  const auto deleted = [&]() -> Result<void> {
    TRY(leave(TRY(store::GetInboundIdsForRecord(database_, record->Id)), email, keepsTraffic));
    return Partly(writer_.Run([&](store::Write& write) {
      return store::DeleteClientRecords(
          write, {*record}, keepsTraffic ? store::TrafficData::Kept : store::TrafficData::Deleted);
    }));
  }();
  if (!deleted) tombstones_.Withdraw({email});
  return deleted;
}

// A client that only the settings of inbounds know.
Result<void> Directory::deleteUnlisted(const std::string& email, bool keepsTraffic) {
  const Ids inboundIds = TRY(store::FindInboundIdsByClientEmail(database_, email));
  if (inboundIds.empty()) return Fail("client {} not found in any inbound or client record\n", Quoted(email));
  TRY(leave(inboundIds, email, keepsTraffic));
  if (keepsTraffic) return {};
  return Partly(writer_.Run([&](store::Write& write) -> Result<void> {
    TRY(store::DelClientStats(write, {email}));
    return store::DelClientIPs(write, {email});
  }));
}

Result<void> Directory::leave(const Ids& inboundIds, const std::string& email, bool keepsTraffic) {
  return OnAllInbounds(inboundIds, [&](std::int64_t id) {
    return unlessGone(inbounds_.DelInboundClients(
        id, {email}, {.KeepsTraffic = keepsTraffic, .CutsConnections = true, .DeletesClients = true}));
  });
}

}  // namespace changes
