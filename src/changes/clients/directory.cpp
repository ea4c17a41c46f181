#include "changes/clients/directory.h"

#include "base/text.h"
#include "changes/clients/admission.h"
#include "changes/clients/fanout.h"
#include "changes/clients/targets.h"
#include "db/record.h"
#include "store/clients/deletion.h"
#include "store/clients/devices.h"
#include "store/directory/rows.h"
#include "store/traffic/ips.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

// Refusals of a single client end with a line break, those in the report of a list don't.
tl::unexpected<Error> asLine(const Error& error) { return Fail("{}\n", error.Text); }

// Stores the fields that the directory doesn't get from the entries.
Result<void> finishRecord(store::Write& write, const ClientCreatePayload& payload) {
  const Client& client = payload.Client;
  ClientRecord record = TRY(store::GetRecordByEmail(write, client.Email));
  // A node reported another client with this email meanwhile, so the inbounds skipped this one.
  if (record.SubID != client.SubID) return asLine(EmailInUse(client).value());
  if (client.ClientHostRuleIds) {
    record.ClientHostRuleIds = client.ClientHostRuleIds;
    TRY(store::SaveClientRecord(write, record));
  }
  return store::SetClientLimitHwids(write, {{client.Email, payload.LimitHwid}});
}

}  // namespace

Directory::Directory(db::Database& database, store::Writer& writer, InboundClients& inbounds,
                     ClientLocks& locks, store::ClientTombstones& tombstones, core::Template& coreTemplate,
                     Hooks hooks, Clock clock)
    : database_(database),
      writer_(writer),
      inbounds_(inbounds),
      locks_(locks),
      tombstones_(tombstones),
      template_(coreTemplate),
      hooks_(std::move(hooks)),
      clock_(std::move(clock)) {}

Result<ClientRecord> Directory::getRecord(const std::string& email) {
  if (email.empty()) return Fail("client email is required\n");
  return store::GetRecordByEmail(database_, email);
}

Result<void> Directory::Create(ClientCreatePayload payload, Sender sender) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    Client& client = payload.Client;
    TRY(PrepareNewcomer(client, clock_()));
    if (payload.InboundIds.empty()) return Fail("at least one inbound is required\n");
    TRY(TRY(Targets::Find(database_, payload.InboundIds)).CheckGiven(payload.InboundIds, client));
    const auto turn = locks_.LockClients({client.Email});
    if (sender == Sender::Master)
      TRY(writer_.Run([&](store::Write& write) { return store::MakeWayFor(write, {client}); }));
    const auto names = TRY(store::ClientNames::Find(database_, {client.Email}, {client.SubID}));
    const Result<bool> isReused = CheckNames(names, client);
    if (!isReused) return asLine(isReused.error());

    using enum InboundClients::Limits;
    TRY(join(EachOnce(payload.InboundIds), client, *isReused ? AsGiven : AsInDirectory));
    return Partly(writer_.Run([&](store::Write& write) { return finishRecord(write, payload); }));
  });
}

Result<void> Directory::join(const InboundIds& inboundIds, Client& client, InboundClients::Limits limits) {
  Targets targets = TRY(Targets::Find(database_, inboundIds));
  TRY(targets.PrepareAll(inboundIds, client));
  const auto add = [&](std::int64_t id) -> Result<void> {
    if (!TRY(inbounds_.AddInboundClient(id, {client}, limits)).empty()) return {};
    // The inbound has the client already, or on SQLite another one whose email differs in letter case only.
    if (!IsAmong(id, TRY(store::GetInboundIdsForEmail(database_, client.Email)))) return EmailInUse(client);
    return {};
  };
  return OnAllInbounds(inboundIds, add, targets.AtOnce());
}

Result<void> Directory::AttachByEmail(const std::string& email, const InboundIds& inboundIds) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    const auto turn = locks_.LockClients({email});
    const ClientRecord record = TRY(getRecord(email));
    const InboundIds attached = TRY(store::GetInboundIdsForRecord(database_, record.Id));
    Client client = ToClient(record);
    client.Flow = TRY(store::EffectiveFlow(database_, record.Id));
    // Addresses of a client without a tunnel are left over from an earlier one.
    if (TRY(Targets::Find(database_, attached)).CountTunnels(attached) == 0) client.AllowedIPs.clear();
    return join(Without(EachOnce(inboundIds), attached), client, InboundClients::Limits::AsInDirectory);
  });
}

Result<void> Directory::DetachByEmailMany(const std::string& email, const InboundIds& inboundIds,
                                          Sender sender) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    const auto turn = locks_.LockClients({email});
    const ClientRecord record = TRY(getRecord(email));
    const InboundIds attached = TRY(store::GetInboundIdsForRecord(database_, record.Id));
    const InboundIds leaving = EachOnce(Among(inboundIds, attached));
    if (TRY(Targets::Find(database_, leaving)).Existing(leaving) != leaving)
      return FailAs(db::NotFound, "record not found");
    TRY(OnAllInbounds(leaving, [&](std::int64_t id) {
      return inbounds_.DelInboundClients(id, {email}, {.KeepsTraffic = true});
    }));
    if (sender == Sender::Panel) return {};
    return Partly(
        writer_.Run([&](store::Write& write) { return store::MarkSyncOrphans(write, {record.Email}); }));
  });
}

Result<void> Directory::DeleteByEmail(const std::string& email, bool keepsTraffic) {
  return ChangingClients(hooks_, [&]() -> Result<void> {
    const auto turn = locks_.LockClients({email});
    const auto record = getRecord(email);
    if (!record && record.error().Is(db::NotFound)) return deleteUnlisted(email, keepsTraffic);
    if (!record) return tl::unexpected(record.error());
    tombstones_.Add({email});
    const auto deleted = [&]() -> Result<void> {
      TRY(leave(TRY(store::GetInboundIdsForRecord(database_, record->Id)), email));
      return Partly(writer_.Run([&](store::Write& write) {
        return store::DeleteClientRecords(
            write, {*record}, keepsTraffic ? store::TrafficData::Kept : store::TrafficData::Deleted);
      }));
    }();
    if (!deleted) tombstones_.Withdraw({email});
    return deleted;
  });
}

Result<void> Directory::SetExternalLinksByEmail(const std::string& email,
                                                const std::vector<store::ExternalLinkInput>& links) {
  TRY(writer_.Run([&](store::Write& write) { return store::SetExternalLinksByEmail(write, email, links); }));
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

// Deletes a client that has entries but no directory row.
Result<void> Directory::deleteUnlisted(const std::string& email, bool keepsTraffic) {
  const InboundIds inboundIds = TRY(store::FindInboundIdsByClientEmail(database_, email));
  if (inboundIds.empty()) return Fail("client {} not found in any inbound or client record\n", Quoted(email));
  TRY(leave(inboundIds, email));
  if (keepsTraffic) return {};
  return Partly(writer_.Run([&](store::Write& write) -> Result<void> {
    TRY(store::DelClientStats(write, {email}));
    return store::DelClientIPs(write, {email});
  }));
}

// The traffic row stays until the directory row goes, in case the deletion gets no further.
Result<void> Directory::leave(const InboundIds& inboundIds, const std::string& email) {
  return OnAllInbounds(inboundIds, [&](std::int64_t id) {
    const auto left =
        inbounds_.DelInboundClients(id, {email}, {.KeepsTraffic = true, .DeletesClients = true});
    return Forgiving(db::NotFound, left);
  });
}

}  // namespace changes
