// What the charge does after its commit.
#include <set>

#include "base/logger.h"
#include "changes/clients/fanout.h"
#include "changes/clients/inbound_clients.h"
#include "changes/traffic/batch.h"
#include "changes/traffic/charge.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/table.h"
#include "runtime/forms.h"
#include "store/nodes/seen.h"

namespace changes {
namespace {

using namespace std::chrono_literals;

constexpr auto pushPatience = 4s;

bool isInCore(const Inbound& inbound) {
  return !inbound.NodeID && inbound.Enable && IsServedByCore(inbound.Protocol);
}

bool isOnOwnServer(const Inbound& inbound) { return !inbound.NodeID && !IsServedByCore(inbound.Protocol); }

// So many slow calls would keep all other writes waiting for minutes.
bool isLeftToRebuild(const TrafficBatch::Edited& edited) {
  return isInCore(edited.Inbound) && edited.Settings &&
         IsCheaperToReplace(edited.Inbound.Protocol, edited.Settings->Root(),
                            edited.Enabled.size() + edited.Disabled.size());
}

// Returns the calls that failed. A core that has stopped answering fails the remaining ones at once.
std::vector<Error> applyToCore(runtime::Runtime& core, const TrafficBatch& batch) {
  std::vector<Error> failures;
  const auto note = [&](const Result<void>& done) {
    if (!done) failures.push_back(done.error());
  };
  const auto noteRemoval = [&](const Result<void>& done) {
    if (!done && !core::IsMissingHandlerErr(done.error())) note(done);
  };
  for (const auto& [id, edited] : batch.Inbounds) {
    const Inbound& inbound = edited.Inbound;
    if (!isInCore(inbound) || isLeftToRebuild(edited)) continue;
    for (const Client& client : edited.Enabled)
      note(core.AddUser(Context(), inbound, runtime::AccountOf(inbound, *edited.Settings, client)));
    for (const std::string& email : edited.Disabled) noteRemoval(core.RemoveUser(Context(), inbound, email));
  }
  for (const Inbound& inbound : batch.DisabledInbounds)
    if (isInCore(inbound)) noteRemoval(core.DelInbound(Context(), inbound));
  return failures;
}

// A node that can't be reached now is dirty, and is synchronized later.
Result<void> pushToNode(runtime::Router& router, const TrafficBatch::Edited& edited) {
  if (!edited.Settings) return {};
  const runtime::PushPlan plan = TRY(router.NodePushPlan(edited.Inbound));
  if (!plan.Target) return {};
  Inbound before = edited.Inbound;
  Inbound after = edited.Inbound;
  before.Settings.Text = edited.Settings->Base();
  after.Settings.Text = edited.Settings->Text();
  return plan.Target->UpdateInbound(Context().WithTimeout(pushPatience), before, after);
}

bool areDisabled(const std::vector<std::string>& emails, const std::string& settings) {
  const auto parsed = SettingsDocument::Parse(settings);
  return parsed && std::ranges::all_of(emails, [&](const std::string& email) {
           const json::object* client = parsed->FindClient(email);
           return client && !IsEnabled(*client);
         });
}

// Returns the nodes that may have open connections of the disabled clients. One that had disabled them by
// itself when it last reported has closed theirs as its own setting says, and a restart would only cut off
// everybody else again.
std::set<std::int64_t> nodesToRestart(db::Handle& handle, const TrafficBatch& batch) {
  std::set<std::int64_t> nodes;
  std::map<std::int64_t, std::vector<SeenInbound>> seenByNode;
  for (const auto& [id, edited] : batch.Inbounds) {
    const auto node = edited.Inbound.NodeID;
    if (!node || edited.Disabled.empty() || !IsServedByCore(edited.Inbound.Protocol) || nodes.contains(*node))
      continue;
    const auto [inbounds, isNew] = seenByNode.try_emplace(*node);
    if (isNew) inbounds->second = store::SeenInbounds(handle, *node).value_or(std::vector<SeenInbound>());
    const auto seen = std::ranges::find(inbounds->second, id, &SeenInbound::InboundId);
    if (seen == inbounds->second.end() || !areDisabled(edited.Disabled, seen->Settings)) nodes.insert(*node);
  }
  return nodes;
}

void restartNode(const Context& context, runtime::Router& router, std::int64_t nodeId) {
  const auto node = router.RuntimeFor(nodeId);
  if (!node)
    return logger::Warning("disableInvalidClients: get runtime for node {} failed: {}", nodeId,
                           node.error().Text);
  if (const auto restarted = (*node)->RestartXray(context); !restarted)
    logger::Warning("disableInvalidClients: restart xray on node {} failed: {}", nodeId,
                    restarted.error().Text);
}

}  // namespace

// Runs before the next write begins, so that the core sees the changes in the order of their commits.
void Charge::tellCore(const TrafficBatch& batch) {
  const auto overtake = [&](const Inbound& inbound) {
    if (isInCore(inbound)) sources_.Locks.Overtake(inbound.Id, hooks_.NeedRestart);
  };
  for (const auto& [id, edited] : batch.Inbounds) {
    if (edited.SwitchesClients()) overtake(edited.Inbound);
    if (!isLeftToRebuild(edited)) continue;
    hooks_.NeedRestart();
    leftToRebuild_ = true;
  }
  std::ranges::for_each(batch.DisabledInbounds, overtake);

  const auto core = sources_.Router.RuntimeFor(std::nullopt);
  const std::vector<Error> failures = core ? applyToCore(**core, batch) : std::vector{core.error()};
  if (failures.empty()) return;
  logger::Debug("traffic post-commit runtime apply failed: {} ({} in all)", failures[0].Text,
                failures.size());
  // A core that starts later has all this already, and the restart flag would make it restart once more.
  const auto isDown = [](const Error& error) { return error.Is(core::XrayNotRunning); };
  if (std::ranges::all_of(failures, isDown)) sources_.Xray.SetToNeedReconcile();
  else hooks_.NeedRestart();
}

void Charge::tellReaders(const TrafficBatch& batch) const {
  for (const auto& [id, edited] : batch.Inbounds) hooks_.InvalidateSubClients(id);
  if (!batch.DisabledInbounds.empty()) hooks_.InvalidateSubData();
  if (batch.DisabledClients || !batch.DisabledInbounds.empty()) hooks_.NotifyPages(Stale::InboundFields);
  if (batch.DisabledClients || !batch.Inbounds.empty()) hooks_.NotifyPages(Stale::Clients);
}

void Charge::tellProtocolServers(const TrafficBatch& batch) const {
  std::set<std::int64_t> ids;
  for (const auto& [id, edited] : batch.Inbounds)
    if (isOnOwnServer(edited.Inbound) && edited.SwitchesClients()) ids.insert(id);
  for (const Inbound& inbound : batch.DisabledInbounds)
    if (isOnOwnServer(inbound)) ids.insert(inbound.Id);
  for (const std::int64_t id : ids) sources_.Router.ApplyLocalServer(id);
  if (!batch.RenewedEmails.empty()) hooks_.ResetMtprotoQuotas(batch.RenewedEmails);
}

// Only disabling is urgent. Renewed clients reach a node with its next synchronization.
void Charge::tellNodes(const TrafficBatch& batch) {
  InboundIds ids;
  for (const auto& [id, edited] : batch.Inbounds)
    if (edited.Inbound.NodeID && !edited.Disabled.empty()) ids.push_back(id);
  if (ids.empty()) return;
  const std::set<std::int64_t> nodes =
      nodesToRestart(sources_.Database, batch);  // before it reports the push
  const auto push = [&](std::int64_t id) { return pushToNode(sources_.Router, batch.Inbounds.at(id)); };
  for (const Result<void>& pushed : OnInbounds(ids, push)) {
    if (pushed) continue;
    logger::Debug("traffic post-commit remote apply failed: {}", pushed.error().Text);
    hooks_.NeedRestart();
  }
  if (!nodes.empty()) restartNodes({nodes.begin(), nodes.end()});
}

// Only a restart of a node's core closes the connections of its disabled clients. A panel's own servers close
// theirs at once.
void Charge::restartNodes(std::vector<std::int64_t> nodeIds) {
  const auto isWanted = sources_.Settings.Get<&AllSetting::RestartXrayOnClientDisable>();
  if (!isWanted)
    logger::Warning("disableInvalidClients: get RestartXrayOnClientDisable failed: {}",
                    isWanted.error().Text);
  if (!isWanted.value_or(false)) return;
  nodeRestarts_.Start("restart-nodes-on-client-disable",
                      [this, nodeIds = std::move(nodeIds)](const Context& context) {
                        for (const std::int64_t id : nodeIds) restartNode(context, sources_.Router, id);
                      });
}

}  // namespace changes
