#include <unordered_set>

#include "base/logger.h"
#include "base/text.h"
#include "changes/inbounds/inbounds.h"
#include "changes/inbounds/incoming_clients.h"
#include "changes/inbounds/share_address.h"
#include "db/record.h"
#include "model/client_rules.h"
#include "model/inbound_stream.h"
#include "model/protocols.h"
#include "runtime/forms.h"
#include "store/client_lookups.h"
#include "store/client_traffics.h"
#include "store/hosts.h"
#include "store/inbound_clients.h"
#include "store/inbound_tags.h"
#include "store/node_inbounds.h"
#include "store/node_marks.h"

namespace changes {
namespace {

Result<void> checkCertificates(const Draft& draft) {
  const std::string& text = draft.Inbound.StreamSettings.Text;
  if (!Trim(text).empty())
    if (const auto read = ParseJson(text); !read)
      return Fail("Invalid inbound stream settings:  {}\n", read.error().Text);
  return ValidateInboundTLSCertificates(draft.Stream);
}

Result<void> checkTrafficRows(const std::vector<ClientTraffic>& rows) {
  for (const ClientTraffic& row : rows)
    TRY(ValidateClientRenewal(
        {.Reset = row.Reset, .ResetDay = row.ResetDay, .ResetWeekday = row.ResetWeekday}));
  return {};
}

}  // namespace

Result<Inbounds::Surroundings> Inbounds::readSurroundings() const {
  return Surroundings{.WebPort = TRY(parts_.Settings.GetWebPort()),
                      .Ports = TRY(store::GetBuiltInPorts(parts_.Settings)),
                      .Tags = TRY(store::GetReservedTags(parts_.Settings))};
}

Result<Inbound> Inbounds::AddInbound(Inbound inbound, Sender sender) {
  inbound.Id = 0;
  const std::string shareAddress = LegacyMtprotoShareAddr(inbound);
  Draft draft = TRY(Draft::Of(std::move(inbound)));
  TRY(draft.Normalize(parts_.Database, nullptr));
  if (sender == Sender::Panel) TRY(checkCertificates(draft));
  if (draft.Inbound.NodeID)
    TRY(store::CheckNodeCanHostProtocol(parts_.Database, *draft.Inbound.NodeID, draft.Inbound.Protocol));
  TRY(NormalizeInboundShareAddressStrict(draft.Inbound));
  TRY(checkTrafficRows(draft.Inbound.ClientStats));
  TRY(PrepareNewClients(draft, clock_()));

  const Surroundings surroundings = TRY(readSurroundings());
  TRY(parts_.Writer.Run([&](store::Write& write) -> Result<void> {
    TRY(insert(write, draft, surroundings));
    return store::CreateHostFromMtprotoCustomShareAddr(write, draft.Inbound.Id, shareAddress);
  }));
  hooks_.InvalidateSubData();
  if (draft.Inbound.Enable && !draft.Inbound.NodeID) start(draft.Inbound.Id);
  if (MtprotoRoutesThroughXray(draft.Inbound.Protocol, draft.Settings.Root())) hooks_.NeedRestart();
  return std::move(draft.Inbound);
}

Result<void> Inbounds::insert(store::Write& write, Draft& draft, const Surroundings& surroundings) {
  Inbound& inbound = draft.Inbound;
  draft.Finish();
  const std::string taken = TRY(store::CheckEmailsExistForClients(write, TRY(draft.Settings.Clients())));
  if (!taken.empty()) return Fail("Duplicate email: {}\n", taken);
  const std::string conflict = TRY(store::FindPortConflict(write, inbound, surroundings.Ports));
  if (!conflict.empty()) return Fail("{}\n", conflict);
  inbound.Tag = TRY(store::ResolveInboundTag(write, inbound, surroundings.Tags));
  inbound.Id = TRY(db::Insert(write, inbound));
  const std::string relayConflict = TRY(store::FindRelayConflict(write, inbound));
  if (!relayConflict.empty()) return Fail("{}\n", relayConflict);
  TRY(CheckForwardedPorts(write, draft, surroundings.WebPort));

  TRY(insertClients(write, draft));
  TRY(store::CreateHostsFromExternalProxy(write, inbound.Id, inbound.StreamSettings.Text));
  if (!inbound.NodeID) return {};
  TRY(store::EnsureInboundTagAllowed(write, *inbound.NodeID, inbound.Tag));
  return inbound.Enable ? store::MarkNodeDirty(write, inbound.NodeID) : Result<void>();
}

// Traffic rows that come along stand for those that clients get otherwise. One that somebody has already
// stays as it is.
Result<void> Inbounds::insertClients(store::Write& write, Draft& draft) {
  std::vector<ClientTraffic> rows = draft.Inbound.ClientStats;
  std::erase_if(rows, [](const ClientTraffic& row) { return row.Email.empty(); });
  std::unordered_set<std::string> brought;
  for (ClientTraffic& row : rows) {
    row.Id = 0;
    row.InboundId = draft.Inbound.Id;
    brought.insert(row.Email);
  }
  TRY(db::InsertAll(write, rows, "ON CONFLICT(email) DO NOTHING"));

  std::vector<Client> clients = TRY(draft.Settings.Clients());
  std::erase_if(clients, [&](const Client& client) { return brought.contains(client.Email); });
  TRY(store::AddClientStats(write, draft.Inbound.Id, clients));
  return parts_.Tables.SyncInbound(write, draft.Inbound.Id, draft.Settings);
}

// Reads the inbound again: since the write somebody may have changed it.
void Inbounds::start(std::int64_t id) {
  const auto lock = parts_.Locks.LockInbound(id);
  const auto started = [&]() -> Result<void> {
    const Inbound inbound = TRY(store::GetInbound(parts_.Database, id));
    if (!inbound.Enable) return {};
    const auto plan = TRY(parts_.Router.NodePushPlan(inbound));
    if (!plan.Target) return Fail("no runtime");
    const Inbound form = TRY(runtime::BuildInboundForLocalRuntime(parts_.Database, inbound));
    TRY(plan.Target->AddInbound(Context(), form));
    logger::Debug("New inbound added on {}: {}", plan.Target->Name(), inbound.Tag);
    return {};
  }();
  if (started) return;
  logger::Debug("Unable to add inbound {}: {}", id, started.error().Text);
  hooks_.NeedRestart();
}

}  // namespace changes
