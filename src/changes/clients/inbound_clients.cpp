#include "changes/clients/inbound_clients.h"

#include "base/logger.h"
#include "changes/clients/delta.h"
#include "core/api/client.h"
#include "model/protocols.h"
#include "model/protocols/shadowsocks.h"
#include "runtime/forms.h"
#include "store/directory/commit.h"
#include "store/inbounds/rows.h"
#include "store/nodes/marks.h"
#include "store/nodes/rows.h"
#include "store/traffic/limits.h"

namespace changes {
namespace {

using namespace std::chrono_literals;

// Up to this many clients are pushed to a node one by one. Larger changes are left to the synchronization of
// the whole inbound.
constexpr std::size_t mostPushes = 32;
constexpr auto pushPatience = 4s;

// The charge may have started, renewed or disabled a client while the edit was made. The stored entries have
// that merged in, and the traffic rows and the servers must follow them.
Result<void> followEntries(store::Write& write, ClientsEdit& change) {
  for (ClientSwap& swap : change.Clients) {
    const json::object* entry = swap.After ? change.Settings.FindClient(swap.After->Email) : nullptr;
    if (!entry) continue;
    Client& client = *swap.After;
    if (const json::value* expiry = entry->if_contains("expiryTime");
        expiry && expiry->is_int64() && *expiry != client.ExpiryTime) {
      client.ExpiryTime = expiry->get_int64();
      TRY(store::SetClientLimits(write, {{.Email = client.Email, .ExpiryTime = client.ExpiryTime}}));
    }
    if (IsEnabled(*entry) == client.Enable) continue;
    client.Enable = !client.Enable;
    swap.WasEnabled = !swap.Before.empty();
    TRY(store::SetClientsEnabled(write, {client.Email}, client.Enable));
  }
  return {};
}

const char* actionOf(const ClientSwap& swap) {
  if (!swap.After) return "deleting";
  return swap.Before.empty() ? "adding" : "updating";
}

Result<void> pushToNode(runtime::Runtime& node, const Inbound& inbound, const ClientSwap& swap,
                        bool deletes) {
  const Context patience = Context().WithTimeout(pushPatience);
  if (!swap.After)
    return deletes ? node.DeleteClient(patience, swap.Before)
                   : node.DetachClient(patience, inbound, swap.Before);
  if (!swap.Before.empty()) return node.UpdateClient(patience, inbound, swap.Before, *swap.After);
  return node.AddClient(patience, inbound, *swap.After);
}

// If not, the node may have the client on inbounds of its own too.
bool managesAllInbounds(db::Handle& handle, std::int64_t nodeId) {
  const auto node = store::GetNode(handle, nodeId);
  return node && node->InboundSyncMode != "selected";
}

// What is not pushed here is synchronized later, because the write marked the node dirty.
void tellNode(db::Handle& handle, runtime::Runtime& node, const Inbound& inbound, const ClientsEdit& edit) {
  if (edit.Applied == Applied::ByRestart || edit.Clients.size() > mostPushes) return;
  const bool deletes = edit.DeletesClients && managesAllInbounds(handle, *inbound.NodeID);
  for (const ClientSwap& swap : edit.Clients) {
    const bool joinsDisabled = swap.Before.empty() && !swap.After->Enable;
    if (joinsDisabled) return;
    const auto pushed = pushToNode(node, inbound, swap, deletes);
    if (pushed) continue;
    // The node may have renamed or deleted the client itself.
    const bool isMissing = pushed.error().Is(runtime::MissingOnNode);
    return logger::Write(
        isMissing ? logger::Level::Debug : logger::Level::Warning,
        fmt::format("Error in {} client on {}: {}", actionOf(swap), node.Name(), pushed.error().Text));
  }
  Inbound old = inbound;
  old.Settings.Text = edit.Settings.Base();
  node.AdvancePushedInbound(old, inbound);
}

// Removing one of several clients with the same identity locks out all of them, and only the configuration
// knows who is let in next.
bool concernsNamesakes(const ClientsEdit& change, const ClientSwap& swap) {
  return change.Namesakes.contains(swap.Before) ||
         (swap.After && change.Namesakes.contains(swap.After->Email));
}

// Returns the failures. A client that the core doesn't have is none.
std::vector<Error> swapInCore(runtime::Runtime& core, const Inbound& inbound,
                              const std::vector<core::AccountChange>& changes) {
  std::vector<Error> refusals;
  for (const Result<void>& taken : core.ChangeAccounts(Context(), inbound, changes))
    if (!taken && !core::IsMissingUserErr(taken.error())) refusals.push_back(taken.error());
  return refusals;
}

// Applies all swaps at once, as a new inbound.
Result<void> replaceInCore(db::Handle& handle, runtime::Runtime& core, const Inbound& inbound) {
  return core.UpdateInbound(Context(), inbound, TRY(runtime::BuildInboundForLocalRuntime(handle, inbound)));
}

// Logs one line for all clients: thousands of lines would push everything else out of the log.
void logSwaps(const Inbound& inbound, const std::vector<ClientSwap>& swaps,
              const std::vector<Error>& refusals) {
  if (swaps.empty()) return;
  const ClientSwap& first = swaps.front();
  std::string what =
      fmt::format("{} client {}", actionOf(first), first.After ? first.After->Email : first.Before);
  if (swaps.size() > 1) what += fmt::format(" and {} more", swaps.size() - 1);
  if (refusals.empty()) return logger::Debug("inbound {}: {} in the core", inbound.Tag, what);
  logger::Debug("inbound {}: {} in the core failed for {}: {}", inbound.Tag, what, refusals.size(),
                refusals.front().Text);
}

}  // namespace

bool IsEnabled(const json::object& client) {
  const json::value* enable = client.if_contains("enable");
  return enable && *enable == true;
}

InboundClients::InboundClients(const Sources& sources, Hooks hooks, Clock clock)
    : database_(sources.Database),
      writer_(sources.Writer),
      settings_(sources.Settings),
      tables_(sources.Tables),
      router_(sources.Router),
      locks_(sources.Locks),
      egressPort_(sources.EgressPort),
      hooks_(std::move(hooks)),
      clock_(std::move(clock)) {}

Result<void> InboundClients::Change(std::int64_t inboundId, const Edit& edit) {
  const auto lock = locks_.LockInbound(inboundId);
  Inbound inbound = TRY(store::GetInbound(database_, inboundId));
  SettingsDocument settings = TRY(SettingsDocument::Parse(std::move(inbound.Settings.Text)));
  ClientsEdit change{.Inbound = inbound, .Settings = settings};
  TRY(edit(change));
  if (!settings.IsChanged()) return {};
  const runtime::PushPlan plan = TRY(router_.NodePushPlan(inbound));
  TRY(writer_.Run([&](store::Write& write) { return commit(write, inbound, change); }));
  hooks_.InvalidateSubClients(inbound.Id);
  apply(plan, inbound, change);
  return {};
}

void InboundClients::Readmit(std::int64_t inboundId, const std::string& email) {
  const auto readmitted = [&]() -> Result<void> {
    const auto lock = locks_.LockInbound(inboundId);
    Inbound inbound = TRY(store::GetInbound(database_, inboundId));
    if (inbound.NodeID) return {};
    SettingsDocument settings = TRY(SettingsDocument::Parse(std::move(inbound.Settings.Text)));
    const json::object* client = settings.FindClient(email);
    if (!client || !IsEnabled(*client)) return {};
    ClientsEdit change{.Inbound = inbound, .Settings = settings};
    change.Clients.push_back({.After = TRY(FromJson<Client>(*client))});
    apply(TRY(router_.NodePushPlan(inbound)), inbound, change);
    logger::Debug("Client enabled on local due to reset traffic: {}", email);
    return {};
  }();
  if (readmitted) return;
  logger::Debug("Error in enabling client on local : {}", readmitted.error().Text);
  hooks_.CoreMayLack(fmt::format("client {}", email), Haste::Soon);
}

Result<void> InboundClients::commit(store::Write& write, Inbound& inbound, ClientsEdit& change) {
  if (change.Rows) TRY(change.Rows(write));
  TRY(store::CommitInboundClientSettings(write, inbound, change.Settings));
  TRY(followEntries(write, change));
  return syncRows(write, change);
}

Result<void> InboundClients::syncRows(store::Write& write, const ClientsEdit& change) {
  const Inbound& inbound = change.Inbound;
  TRY(tables_.ApplyInboundClientDelta(write, inbound.Id, change.Settings, DeltaOf(change.Clients)));
  return store::MarkNodeDirty(write, inbound.NodeID);
}

void InboundClients::apply(const runtime::PushPlan& plan, const Inbound& inbound,
                           const ClientsEdit& change) try {
  if (inbound.NodeID) {
    if (plan.Target) tellNode(database_, *plan.Target, inbound, change);
    return;
  }
  // A disabled inbound is not in the core, and a call that the core refuses would cause a restart.
  if (IsServedByCore(inbound.Protocol) && !inbound.Enable) return;
  if (!IsServedByCore(inbound.Protocol)) router_.ApplyLocalServer(inbound.Id);
  else if (change.Applied == Applied::ClientByClient) return tellCore(plan.Target.get(), inbound, change);
  if (change.Applied == Applied::ByRestart)
    hooks_.CoreMayLack("the clients of inbound " + inbound.Tag, Haste::Soon);
} catch (...) {  // the core may have applied only a part
  hooks_.CoreMayLack("the clients of inbound " + inbound.Tag, Haste::Soon);
  throw;
}

void InboundClients::tellCore(runtime::Runtime* core, const Inbound& inbound, const ClientsEdit& change) {
  if (!core) return hooks_.CoreMayLack("the clients of inbound " + inbound.Tag, Haste::Soon);
  std::vector<Error> refusals;
  if (IsCheaperToReplace(inbound.Protocol, change.Settings.Root(), change.Clients.size())) {
    if (const auto replaced = replaceInCore(database_, *core, inbound); !replaced)
      refusals.push_back(replaced.error());
  } else {
    const runtime::Accounts accounts(inbound, change.Settings);
    std::vector<core::AccountChange> changes;
    for (const ClientSwap& swap : change.Clients) {
      const bool isLeftToRebuild = concernsNamesakes(change, swap);
      if (isLeftToRebuild)
        hooks_.CoreMayLack("clients with one identity on inbound " + inbound.Tag, Haste::AtOnce);
      const bool joins = swap.After && swap.After->Enable && !isLeftToRebuild;
      changes.push_back({.Gone = swap.WasEnabled ? swap.Before : "",
                         .Next = joins ? accounts.Of(*swap.After) : std::nullopt});
    }
    refusals = swapInCore(*core, inbound, changes);
  }
  logSwaps(inbound, change.Clients, refusals);
  if (!refusals.empty()) hooks_.CoreMayLack("the clients of inbound " + inbound.Tag, Haste::Soon);
}

}  // namespace changes
