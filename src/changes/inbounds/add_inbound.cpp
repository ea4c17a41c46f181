#include "base/logging/logger.h"
#include "base/text/text.h"
#include "changes/inbounds/certificates.h"
#include "changes/inbounds/draft.h"
#include "changes/inbounds/inbounds.h"
#include "changes/inbounds/incoming_clients.h"
#include "changes/inbounds/share_address.h"
#include "model/clients/rules.h"
#include "model/inbounds/settings.h"
#include "model/protocols.h"
#include "model/stream/checks.h"
#include "runtime/forms.h"
#include "store/clients/deletion.h"
#include "store/directory/attachments.h"
#include "store/inbounds/fallbacks.h"
#include "store/inbounds/hosts.h"
#include "store/inbounds/port_claims.h"
#include "store/inbounds/rows.h"
#include "store/nodes/inbounds.h"
#include "store/nodes/pending.h"
#include "store/traffic/counters.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

Result<void> checkTrafficRows(const std::vector<ClientTraffic>& rows) {
  for (const ClientTraffic& row : rows)
    TRY(ValidateClientRenewal(
        {.Reset = row.Reset, .ResetDay = row.ResetDay, .ResetWeekday = row.ResetWeekday}));
  return {};
}

Result<void> claimPorts(store::Write& write, const Draft& draft) {
  store::PortClaims ports;
  for (const Client& client : TRY(draft.Settings.Clients()))
    TRY(Wrap(ports.Claim(write, {draft.Inbound.Protocol, draft.Inbound.NodeID}, client.Email,
                         client.ForwardedPorts),
             "client {}", Quoted(client.Email)));
  return {};
}

// The port of its relay follows from the id, so an id whose port is taken is given up for the next one.
Result<void> insertWithFreeRelay(store::Write& write, Draft& draft) {
  constexpr int mostAttempts = 1000;  // no protocol has more relay ports
  Inbound& inbound = draft.Inbound;
  for (int attempt = 1;; ++attempt) {
    inbound.Id = 0;
    inbound.Id = TRY(store::InsertInbound(write, inbound));
    Result<void> isFree = store::CheckRelayConflict(write, inbound, draft.Settings.Root());
    if (isFree || !isFree.error().Is(store::RelayPortTaken) || attempt == mostAttempts) return isFree;
    TRY(store::DeleteInbound(write, inbound.Id));
  }
}

}  // namespace

Result<Inbound> Inbounds::AddInbound(Inbound wanted, Sender sender, const store::ToldClients& told) {
  Draft draft = TRY(Draft::Of(std::move(wanted)));
  Inbound& inbound = draft.Inbound;
  inbound.Id = 0;
  inbound.Up = store::ClampCounter(inbound.Up);
  inbound.Down = store::ClampCounter(inbound.Down);
  const std::string shareAddress = LegacyMtprotoShareAddr(inbound);
  if (sender == Sender::Panel) {
    inbound.OriginNodeGuid.clear();  // a copy isn't where its model is from
    TRY(ValidateInboundTLSCertificates(inbound.StreamSettings.Text));
    TRY(TryCertificates(inbound, nullptr));
  }
  TRY(draft.Complete(sources_.Database, nullptr));
  if (sender == Sender::Panel) {
    TRY(CompleteClientKeys(sources_.Environment, nullptr, draft));
    TRY(draft.TakeFallbacks(nullptr));
  }
  if (inbound.NodeID)
    TRY(store::CheckNodeCanHostProtocol(sources_.Database, *inbound.NodeID, inbound.Protocol));
  TRY(NormalizeInboundShareAddressStrict(inbound));
  TRY(checkTrafficRows(inbound.ClientStats));
  std::vector<Client> clients = TRY(PrepareNewClients(sources_.Database, draft, sender, clock_()));
  if (sender == Sender::Panel) TRY(CheckNewClients(draft, clients));
  draft.Finish();
  inbound.Certificates.Text.clear();
  noteCertificates(inbound);

  const Surroundings surroundings = TRY(readSurroundings(draft, nullptr));
  const Result<void> verdict = tryToServe(draft, nullptr);
  const auto turn = sources_.ClientLocks.LockClients(draft.Emails());
  std::vector<Inbound> others;  // that the clients are on, too
  TRY(sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    if (sender == Sender::Master) TRY(store::MakeWayFor(write, clients));
    TRY(store::CheckEmailsAreFree(write, clients));
    TRY(KeepKnownClients(write, draft, sender, clients));
    if (sender == Sender::Panel) TRY(claimPorts(write, draft));
    const store::ToldClients news = TRY(store::ForNewcomers(write, told));
    TRY(insert(write, draft, std::move(clients), surroundings));
    if (sender == Sender::Master)
      others = TRY(SpreadSentValues(write, TRY(SettingsDocument::Parse("{}")), draft));
    TRY(store::TakeToldClients(write, news));
    TRY(verdict);
    return store::CreateHostFromMtprotoCustomShareAddr(write, inbound.Id, shareAddress);
  }));
  hooks_.InvalidateSubData();

  if (const auto started = inbound.Enable && !inbound.NodeID ? start(inbound.Id) : Result<void>(); !started) {
    logger::Debug("Unable to add inbound on local: {}", started.error().Text);
    // The panel's own servers have a job that makes up for it.
    if (IsServedByCore(inbound.Protocol)) hooks_.CoreMayLack("inbound " + inbound.Tag, Haste::Soon);
  }
  if (MtprotoRoutesThroughXray(inbound.Protocol, draft.Settings.Root()))
    hooks_.CoreMayLack("the way in for inbound " + inbound.Tag, Haste::AtOnce);
  applySpread(others);
  hooks_.NotifyPages(Stale::Inbounds);
  return std::move(inbound);
}

Result<void> Inbounds::insert(store::Write& write, Draft& draft, std::vector<Client> clients,
                              const Surroundings& surroundings) {
  Inbound& inbound = draft.Inbound;
  TRY(store::CheckPortConflict(write, inbound, draft.Settings.Root(), surroundings.Ports));
  inbound.Tag = TRY(store::ResolveInboundTag(write, inbound, draft.Transports(), surroundings.Tags));
  TRY(insertWithFreeRelay(write, draft));
  if (draft.Fallbacks) TRY(store::SetFallbacksOf(write, inbound.Id, *draft.Fallbacks));
  TRY(CheckAmneziaWGClients(write, draft, surroundings.Ports, surroundings.KernelModeLacks));

  TRY(store::AddClientStatsOfInbound(write, inbound, std::move(clients)));
  TRY(sources_.Tables.SyncInbound(write, inbound.Id, draft.Settings));
  TRY(store::CreateHostsFromExternalProxy(write, inbound.Id, inbound.StreamSettings.Text));
  if (!inbound.NodeID) return {};
  TRY(store::EnsureInboundTagAllowed(write, *inbound.NodeID, inbound.Tag));
  return inbound.Enable ? store::MarkNodeDirty(write, inbound.NodeID) : Result<void>();
}

// Reads the inbound again, because another request may have changed it since the write.
Result<void> Inbounds::start(std::int64_t id) {
  const auto lock = sources_.Locks.LockInbound(id);
  const Inbound inbound = TRY(store::GetInbound(sources_.Database, id));
  if (!inbound.Enable) return {};
  const auto local = TRY(sources_.Router.RuntimeFor(std::nullopt));
  TRY(local->AddInbound(Context(), TRY(runtime::BuildInboundForLocalRuntime(sources_.Database, inbound))));
  logger::Debug("New inbound added on {}: {}", local->Name(), inbound.Tag);
  return {};
}

}  // namespace changes
