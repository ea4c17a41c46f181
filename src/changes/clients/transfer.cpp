#include "changes/clients/transfer.h"

#include "base/text.h"
#include "changes/clients/admission.h"
#include "changes/clients/fanout.h"
#include "changes/clients/selection.h"
#include "db/expressions.h"
#include "model/protocols/readable.h"
#include "store/clients/deletion.h"
#include "store/clients/transfer.h"
#include "store/directory/rows.h"
#include "store/traffic/group_totals.h"

namespace changes {
namespace {

using Payloads = std::vector<ClientCreatePayload>;

// Clients per write, so that a large import doesn't block other writes.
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

// Removes and returns the clients whose email is taken, whatever else the export says about them: it may be
// old.
Result<std::vector<SkippedClient>> dropExisting(db::Handle& handle, Payloads& payloads) {
  for (ClientCreatePayload& payload : payloads) payload.Client.Email = Trim(payload.Client.Email);
  const auto names = TRY(store::ClientNames::Find(handle, EmailsOf(payloads), {}));
  std::vector<SkippedClient> existing;
  std::erase_if(payloads, [&](const ClientCreatePayload& payload) {
    const bool exists = names.HolderOf(payload.Client.Email);
    if (exists) existing.push_back(Refused(payload.Client, EmailInUse(payload.Client).value()));
    return exists;
  });
  return existing;
}

Result<void> insert(store::Write& write, store::ClientNames& names, const ClientCreatePayload& payload) {
  const Client& client = payload.Client;
  if (names.HolderOf(client.Email)) return EmailInUse(client);
  if (names.IsSubIdOfOthers(client.SubID, client.Email)) return SubIdInUse(client);
  TRY(CheckReadable("", client));
  ClientRecord record = ToRecord(client);
  record.LimitHwid = payload.LimitHwid;
  TRY(db::Savepoint(write, [&] { return store::InsertClientRecord(write, record); }));
  names.Add(std::move(record));
  return {};
}

// Returns the emails of the clients that it created.
Result<std::vector<std::string>> createUnattached(store::Write& write, Payloads payloads,
                                                  std::vector<SkippedClient>& skipped) {
  std::vector<Result<void>> outcomes;
  std::vector<std::string> emails;
  std::vector<std::string> subIds;
  for (ClientCreatePayload& payload : payloads) {
    outcomes.push_back(PrepareListedNewcomer(payload.Client, write.Now));
    if (!outcomes.back()) continue;
    emails.push_back(payload.Client.Email);
    subIds.push_back(payload.Client.SubID);
  }
  auto names = TRY(store::ClientNames::Find(write, emails, subIds));

  Payloads created;
  std::vector<std::string> createdEmails;
  for (std::size_t i = 0; i < payloads.size(); ++i) {
    if (outcomes[i]) outcomes[i] = insert(write, names, payloads[i]);
    if (!outcomes[i]) {
      skipped.push_back(Refused(payloads[i].Client, outcomes[i].error()));
      continue;
    }
    createdEmails.push_back(payloads[i].Client.Email);
    created.push_back(std::move(payloads[i]));
  }
  // Deleted clients with these emails may have left their traffic behind.
  TRY(store::AdjustGroupBaselinesForRestoredTraffic(write, createdEmails));
  TRY(store::RestoreTraffic(write, created));
  return createdEmails;
}

}  // namespace

ClientTransfer::ClientTransfer(db::Database& database, store::Writer& writer, BulkClients& bulk,
                               ClientLocks& locks, store::ClientTombstones& tombstones, Hooks hooks)
    : database_(database),
      writer_(writer),
      bulk_(bulk),
      locks_(locks),
      tombstones_(tombstones),
      hooks_(std::move(hooks)) {}

Result<Payloads> ClientTransfer::ExportAll() { return store::ExportClients(database_); }

Result<BulkCreateResult> ClientTransfer::PreviewImport(Payloads payloads) {
  BulkCreateResult result{.Skipped = TRY(dropExisting(database_, payloads))};
  result.Created = std::ssize(payloads);
  return result;
}

Result<BulkCreateResult> ClientTransfer::ImportClients(const Payloads& payloads) {
  return ChangingClients(hooks_, [&]() -> Result<BulkCreateResult> {
    const auto turn = locks_.LockClients(EmailsOf(payloads));
    Payloads newcomers = payloads;
    std::vector<SkippedClient> existing = TRY(dropExisting(database_, newcomers));
    Payloads attached;
    Payloads unattached;
    for (ClientCreatePayload& payload : newcomers)
      (payload.InboundIds.empty() ? unattached : attached).push_back(std::move(payload));

    std::vector<std::size_t> places;
    BulkCreateResult result = TRY(bulk_.BulkCreate(turn, attached, places));
    std::ranges::move(existing, std::back_inserter(result.Skipped));
    Payloads created;
    for (const std::size_t place : places) {
      created.push_back(std::move(attached[place]));
      created.back().Client.Email = Trim(created.back().Client.Email);
    }
    TRY(Partly(inParts(writer_, created, store::RestoreTraffic)));
    TRY(Partly(inParts(writer_, unattached, [&](store::Write& write, Payloads part) -> Result<void> {
      const auto emails = TRY(createUnattached(write, std::move(part), result.Skipped));
      result.Created += std::ssize(emails);
      write.OnCommit([this, emails] { tombstones_.Withdraw(emails); });
      return {};
    })));
    return result;
  });
}

Result<std::int64_t> ClientTransfer::DeleteOrphans() {
  const auto turn = locks_.LockAllClients();
  const std::int64_t deleted = TRY(writer_.Run([&](store::Write& write) -> Result<std::int64_t> {
    const auto orphans = TRY(store::ClientsWithoutInbound(write));
    write.OnCommit([this, emails = EmailsOf(orphans)] { tombstones_.Add(emails); });
    TRY(store::DeleteClientRecords(write, orphans, store::TrafficData::Deleted));
    return std::ssize(orphans);
  }));
  hooks_.NotifyPages(Stale::Clients);
  return deleted;
}

}  // namespace changes
