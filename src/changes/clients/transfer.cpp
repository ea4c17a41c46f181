#include "changes/clients/transfer.h"

#include "base/text/text.h"
#include "changes/clients/admission.h"
#include "changes/clients/inbound_ids.h"
#include "changes/clients/selection.h"
#include "changes/clients/targets.h"
#include "db/expressions.h"
#include "model/protocols/readable.h"
#include "store/clients/deletion.h"
#include "store/clients/transfer.h"
#include "store/directory/attachments.h"
#include "store/directory/rows.h"
#include "store/traffic/counters.h"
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

// Finds the inbounds of exported clients on this panel.
class InboundsHere {
 public:
  InboundsHere(std::vector<ExportedInbound> inbounds, std::string panel)
      : inbounds_(std::move(inbounds)), panel_(std::move(panel)) {}

  bool IsFromHere(const ExportedClient& client) const { return client.Panel == panel_; }

  InboundIds Of(const ExportedClient& client) const {
    InboundIds ids;
    const auto note = [&](const ExportedInbound* inbound) {
      if (inbound) ids.push_back(inbound->Id);
    };
    for (const ExportedInbound& inbound : client.Inbounds) note(like(inbound, IsFromHere(client)));
    if (client.Inbounds.empty())
      for (const std::int64_t id : client.InboundIds) note(numbered(id, client.Client));
    return EachOnce(ids);
  }

 private:
  template <class T>
  const ExportedInbound* same(const ExportedInbound& wanted, T ExportedInbound::*member) const {
    const auto found = std::ranges::find_if(inbounds_, [&](const ExportedInbound& inbound) {
      return inbound.Protocol == wanted.Protocol && inbound.*member == wanted.*member;
    });
    return found == inbounds_.end() ? nullptr : &*found;
  }

  const ExportedInbound* like(const ExportedInbound& wanted, bool isFromHere) const {
    const ExportedInbound* found = isFromHere ? same(wanted, &ExportedInbound::Id) : nullptr;
    if (!found) found = same(wanted, &ExportedInbound::Tag);
    return found ? found : same(wanted, &ExportedInbound::Port);
  }

  // Finds an inbound by its number alone, as some files tell no more. One that asks for what the client lacks
  // was never his, unless the list was written by hand and leaves all credentials to the panel.
  const ExportedInbound* numbered(std::int64_t id, const Client& client) const {
    const auto found = std::ranges::find(inbounds_, id, &ExportedInbound::Id);
    if (found == inbounds_.end()) return nullptr;
    const Identity* identity = ToldApartBy(found->Protocol);
    const bool isBlank = client.ID.empty() && client.Password.empty() && client.Auth.empty() &&
                         client.Secret.empty() && client.PublicKey.empty();
    return !identity || isBlank || !(client.*identity->Value).empty() ? &*found : nullptr;
  }

  const std::vector<ExportedInbound> inbounds_;
  const std::string panel_;
};

// Whether his limits may have switched the client off. Files of earlier versions don't tell.
bool isSpent(const ClientCreatePayload& payload, UnixMs now) {
  const Client& client = payload.Client;
  const ClientPortableTraffic traffic = payload.Traffic.value_or(ClientPortableTraffic());
  return (client.ExpiryTime > 0 && client.ExpiryTime <= now) ||
         (client.TotalGB > 0 && store::UsedTraffic(traffic.Up, traffic.Down) >= client.TotalGB);
}

ClientCreatePayload asHere(const ExportedClient& client, const InboundsHere& here, UnixMs now) {
  ClientCreatePayload payload = client;
  payload.InboundIds = here.Of(client);
  if (!client.Panel.empty() && !here.IsFromHere(client)) {
    // Rules that name the hosts of another panel would hide all inbounds from the client, and this panel's
    // tunnels may have other networks.
    payload.Client.ClientHostRuleIds.reset();
    payload.Client.AllowedIPs.clear();
  }
  if (client.Panel.empty() && isSpent(client, now)) payload.Client.Enable = true;
  return payload;
}

// Returns the emails of the clients that it created.
Result<std::vector<std::string>> createUnattached(store::Write& write, const Payloads& payloads,
                                                  std::vector<SkippedClient>& skipped) {
  std::vector<std::string> created;
  for (const ClientCreatePayload& payload : payloads) {
    ClientRecord record = ToRecord(payload.Client);
    record.LimitHwid = payload.LimitHwid;
    const auto inserted = db::Savepoint(write, [&] { return store::InsertClientRecord(write, record); });
    if (inserted) created.push_back(record.Email);
    else skipped.push_back(Refused(payload.Client, inserted.error()));
  }
  // Others with these emails may have left their traffic behind.
  TRY(store::AdjustGroupBaselinesForRestoredTraffic(write, created));
  return created;
}

}  // namespace

std::span<const Field> ImportResult::Fields() {
  static constexpr Field fields[] = {Key<&ImportResult::Created>("created"),
                                     Nested<&ImportResult::Skipped>("skipped").OmitEmpty(),
                                     Key<&ImportResult::WithoutInbound>("withoutInbound").OmitEmpty()};
  return fields;
}

ClientTransfer::ClientTransfer(db::Database& database, store::Writer& writer, store::Settings& settings,
                               BulkClients& bulk, ClientLocks& locks, store::ClientTombstones& tombstones,
                               Hooks hooks, Clock clock)
    : database_(database),
      writer_(writer),
      settings_(settings),
      bulk_(bulk),
      locks_(locks),
      tombstones_(tombstones),
      hooks_(std::move(hooks)),
      clock_(std::move(clock)) {}

Result<std::vector<ExportedClient>> ClientTransfer::ExportAll() {
  const std::string panel = TRY(settings_.GetPanelGuid());
  auto clients = TRY(store::ExportClients(database_));
  for (ExportedClient& client : clients) client.Panel = panel;
  return clients;
}

Result<ClientTransfer::Plan> ClientTransfer::plan(const std::vector<ExportedClient>& clients,
                                                  const InboundIds& others) {
  const InboundsHere here(TRY(store::DescribeInbounds(database_)), TRY(settings_.GetPanelGuid()));
  Payloads payloads;
  std::vector<Result<void>> outcomes;
  std::vector<std::string> emails, subIds;
  InboundIds mentioned;
  for (const ExportedClient& client : clients) {
    ClientCreatePayload& payload = payloads.emplace_back(asHere(client, here, clock_()));
    if (payload.InboundIds.empty()) payload.InboundIds = others;
    outcomes.push_back(PrepareListedNewcomer(payload.Client, clock_()));
    emails.push_back(payload.Client.Email);
    subIds.push_back(payload.Client.SubID);
    mentioned.insert(mentioned.end(), payload.InboundIds.begin(), payload.InboundIds.end());
  }

  auto names = TRY(store::ClientNames::Find(database_, emails, subIds));
  Targets targets = TRY(Targets::Find(database_, EachOnce(mentioned)));
  std::vector<std::int64_t> panels;
  for (const auto& [id, place] : targets.Places()) panels.push_back(place.NodeID.value_or(0));
  ClaimedAddresses addresses = TRY(store::OtherTunnelAllowedIPs(database_, panels, 0, {}));
  const auto check = [&](ClientCreatePayload& payload) -> Result<void> {
    Client& client = payload.Client;
    if (names.HolderOf(client.Email)) return EmailInUse(client);
    if (names.IsSubIdOfOthers(client.SubID, client.Email)) return SubIdInUse(client);
    // Who has lost his tunnel address to another client gets a new one.
    if (addresses.FindOverlap(client.AllowedIPs)) client.AllowedIPs.clear();
    addresses.Claim(client.AllowedIPs);
    if (payload.InboundIds.empty()) return CheckReadable("", client);
    for (const std::int64_t id : payload.InboundIds) {
      TRY(targets.Prepare(id, client));
      TRY(targets.ClaimPorts(id, client.Email, client));
    }
    return {};
  };
  Plan plan;
  for (std::size_t i = 0; i < payloads.size(); ++i) {
    if (outcomes[i]) outcomes[i] = check(payloads[i]);
    if (!outcomes[i]) {
      plan.Skipped.push_back(Refused(payloads[i].Client, outcomes[i].error()));
      continue;
    }
    names.Add(ToRecord(payloads[i].Client));
    if (payloads[i].InboundIds.empty() && !clients[i].InboundIds.empty())
      plan.Homeless.insert(payloads[i].Client.Email);
    plan.Clients.push_back(std::move(payloads[i]));
  }
  return plan;
}

Result<ImportResult> ClientTransfer::PreviewImport(const std::vector<ExportedClient>& clients,
                                                   const InboundIds& others) {
  Plan plan = TRY(this->plan(clients, others));
  return ImportResult{.Created = std::ssize(plan.Clients),
                      .Skipped = std::move(plan.Skipped),
                      .WithoutInbound = {plan.Homeless.begin(), plan.Homeless.end()}};
}

Result<ImportResult> ClientTransfer::ImportClients(const std::vector<ExportedClient>& clients,
                                                   const InboundIds& others) {
  std::vector<std::string> emails;
  for (const ExportedClient& client : clients) emails.push_back(Trim(client.Client.Email));
  auto imported = ChangingClients(hooks_, [&]() -> Result<ImportResult> {
    const auto turn = locks_.LockClients(emails);
    Plan plan = TRY(this->plan(clients, others));
    ImportResult result{.Skipped = std::move(plan.Skipped)};
    Payloads attached;
    Payloads unattached;
    for (ClientCreatePayload& payload : plan.Clients)
      (payload.InboundIds.empty() ? unattached : attached).push_back(std::move(payload));

    std::vector<std::size_t> places;
    BulkCreateResult joined = TRY(Partly(bulk_.BulkCreate(turn, attached, places)));
    result.Created = joined.Created;
    std::ranges::move(joined.Skipped, std::back_inserter(result.Skipped));

    TRY(Partly(inParts(writer_, unattached, [&](store::Write& write, Payloads part) -> Result<void> {
      TRY(store::RestoreTraffic(write, part));
      const auto created = TRY(createUnattached(write, part, result.Skipped));
      result.Created += std::ssize(created);
      std::ranges::copy_if(created, std::back_inserter(result.WithoutInbound),
                           [&](const std::string& email) { return plan.Homeless.contains(email); });
      write.OnCommit([this, created] { tombstones_.Withdraw(created); });
      return {};
    })));
    std::ranges::sort(result.WithoutInbound);
    return result;
  });
  if (imported) hooks_.EnforceLimits();
  return imported;
}

Result<std::int64_t> ClientTransfer::DeleteOrphans() {
  const auto turn = locks_.LockAllClients();
  const std::int64_t deleted = TRY(writer_.Run([&](store::Write& write) -> Result<std::int64_t> {
    const auto orphans = TRY(store::ClientsWithoutInbound(write));
    write.OnCommit([this, orphans] { tombstones_.Add(orphans); });
    TRY(store::DeleteClientRecords(write, orphans, store::TrafficData::Deleted));
    return std::ssize(orphans);
  }));
  hooks_.NotifyPages(Stale::Clients);
  return deleted;
}

}  // namespace changes
