#include "changes/clients/transfer.h"

#include "base/random.h"
#include "base/text.h"
#include "changes/clients/fanout.h"
#include "db/expressions.h"
#include "db/record.h"
#include "model/client_rules.h"
#include "store/client_exports.h"
#include "store/client_names.h"
#include "store/clients.h"

namespace changes {
namespace {

using Payloads = std::vector<ClientCreatePayload>;

// Other writes come in between.
constexpr std::size_t clientsAtOnce = 400;

Result<void> inParts(store::Writer& writer, const Payloads& payloads,
                     const std::function<Result<void>(store::Write&, Payloads part)>& work) {
  for (std::size_t i = 0; i < payloads.size(); i += clientsAtOnce) {
    const auto begin = payloads.begin() + i;
    const Payloads part(begin, begin + std::min(clientsAtOnce, payloads.size() - i));
    TRY(writer.Run([&](store::Write& write) { return work(write, part); }));
  }
  return {};
}

Result<void> createUnattached(store::Write& write, ClientCreatePayload& payload) {
  Client& client = payload.Client;
  client.Email = Trim(client.Email);
  if (client.Email.empty()) return Fail("client email is required");
  TRY(ValidateClientFields(client));
  NormalizeClientTrafficReset(client);
  client.ClientHostRuleIds = NormalizeClientHostRuleIds(client.ClientHostRuleIds);
  if (client.SubID.empty()) client.SubID = NewUuid();
  const auto names = TRY(store::ClientNames::Find(write, {client.Email}, {client.SubID}));
  if (names.HolderOf(client.Email)) return Fail("email already in use: {}", client.Email);
  if (names.IsSubIdOfOthers(client.SubID, client.Email))
    return Fail("subId already in use: {}", client.SubID);

  if (!client.CreatedAt) client.CreatedAt = write.Now;
  client.UpdatedAt = write.Now;
  ClientRecord record = ToRecord(client);
  record.LimitHwid = payload.LimitHwid;
  TRY(db::Insert(write, record));
  return {};
}

}  // namespace

ClientTransfer::ClientTransfer(db::Database& database, store::Writer& writer, BulkClients& bulk,
                               store::ClientTombstones& tombstones)
    : database_(database), writer_(writer), bulk_(bulk), tombstones_(tombstones) {}

Result<Payloads> ClientTransfer::ExportAll() { return store::ExportClients(database_); }

Result<BulkCreateResult> ClientTransfer::ImportClients(const Payloads& payloads) {
  Payloads attached;
  Payloads unattached;
  for (const ClientCreatePayload& payload : payloads)
    (payload.InboundIds.empty() ? unattached : attached).push_back(payload);

  std::vector<std::size_t> places;
  BulkCreateResult result = TRY(bulk_.BulkCreate(attached, &places));
  Payloads created;
  for (const std::size_t place : places) {
    created.push_back(std::move(attached[place]));
    created.back().Client.Email = Trim(created.back().Client.Email);
  }
  TRY(Partly(inParts(writer_, created, store::RestoreTraffic)));
  TRY(Partly(inParts(writer_, unattached, [&](store::Write& write, Payloads part) -> Result<void> {
    std::erase_if(part, [&](ClientCreatePayload& payload) {
      const auto done = db::Savepoint(write, [&] { return createUnattached(write, payload); });
      if (done) return false;
      const std::string& email = payload.Client.Email;
      result.Skipped.push_back({email.empty() ? "(missing email)" : email, done.error().Text});
      return true;
    });
    result.Created += std::ssize(part);
    return store::RestoreTraffic(write, part);
  })));
  return result;
}

Result<std::int64_t> ClientTransfer::DeleteOrphans() {
  return writer_.Run([&](store::Write& write) -> Result<std::int64_t> {
    const auto orphans = TRY(store::ClientsWithoutInbound(write));
    std::vector<std::string> emails;
    for (const ClientRecord& orphan : orphans) emails.push_back(orphan.Email);
    tombstones_.Add(emails);
    TRY(store::DeleteClientRecords(write, orphans, store::TrafficData::Deleted));
    return std::ssize(orphans);
  });
}

}  // namespace changes
