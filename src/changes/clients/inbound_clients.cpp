#include "changes/clients/inbound_clients.h"

#include "base/logging/logger.h"
#include "core/api/client.h"
#include "model/clients/dates.h"
#include "model/protocols.h"
#include "model/protocols/shadowsocks.h"
#include "runtime/forms.h"
#include "runtime/node/api.h"
#include "store/nodes/rows.h"

namespace changes {
namespace {

using namespace std::chrono_literals;

constexpr auto pushPatience = 4s;

const char* actionOf(const ClientSwap& swap) {
  if (!swap.After) return "deleting";
  return swap.Before.empty() ? "adding" : "updating";
}

// `before` is the inbound's settings before the change.
Result<void> pushToNode(runtime::Runtime& node, const Inbound& inbound, const ClientSwap& swap, bool deletes,
                        const SettingsDocument& before) {
  const Context patience = Context().WithTimeout(pushPatience);
  if (swap.Before.empty()) return node.AddClient(patience, inbound, *swap.After);
  const json::object* old = before.FindClient(swap.Before);
  const Client client = old ? TRY(FromJson<Client>(*old)) : Client{.Email = swap.Before};
  if (swap.After) return node.UpdateClient(patience, inbound, client, *swap.After);
  return deletes ? node.DeleteClient(patience, client) : node.DetachClient(patience, inbound, client);
}

// Whether all inbounds of the node are this panel's. If not, the client may be on others there.
bool managesAllInbounds(db::Handle& handle, std::int64_t nodeId) {
  const auto node = store::GetNode(handle, nodeId);
  return node && node->InboundSyncMode != "selected";
}

// What the node doesn't take now is synchronized later, because the write marked it dirty.
void tellNode(db::Handle& handle, runtime::Runtime& node, const Inbound& inbound, const ClientsEdit& edit) {
  const auto before = SettingsDocument::Parse(edit.Settings.Base());
  if (!IsPushedOneByOne(edit) || !before) return;
  const bool deletes = edit.DeletesClients && managesAllInbounds(handle, *inbound.NodeID);
  for (const ClientSwap& swap : edit.Clients) {
    const auto pushed = pushToNode(node, inbound, swap, deletes, *before);
    if (pushed) continue;
    // The node may have changed, renamed or deleted the client itself.
    const bool isOvertaken =
        pushed.error().Is(runtime::MissingOnNode) || pushed.error().Is(runtime::ChangedOnNode);
    logger::Write(
        isOvertaken ? logger::Level::Debug : logger::Level::Warning,
        fmt::format("Error in {} client on {}: {}", actionOf(swap), node.Name(), pushed.error().Text));
    return;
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

bool IsPushedOneByOne(const ClientsEdit& edit) { return edit.Clients.size() <= runtime::MostPushes; }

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

void InboundClients::apply(const runtime::PushPlan& plan, const Inbound& inbound,
                           const ClientsEdit& change) try {
  if (inbound.NodeID) {
    if (plan.Target) tellNode(database_, *plan.Target, inbound, change);
    return;
  }
  if (!IsServedByCore(inbound.Protocol)) return router_.ApplyLocalServer(inbound.Id);
  // A disabled inbound is not in the core, and a call that the core refuses would cause a restart.
  if (inbound.Enable && change.ConcernsCore) tellCore(plan.Target.get(), inbound, change);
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
