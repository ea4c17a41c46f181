/*
 * Switches, orders and links inbounds that are already stored, and tries drafts on the servers
 * before they are written. Each public operation here takes the inbound's lock, reads the row and
 * whatever else it needs, commits one write, and only then turns to the running core or the node.
 * What goes wrong after the commit is logged or handed to `CoreMayLack`, and the caller still gets
 * success. The lock is held to the end, so the live change follows its own write before another
 * holder of that lock can begin.
 */
#include "changes/inbounds/inbounds.h"

#include "base/logging/logger.h"
#include "core/api/client.h"
#include "db/record.h"
#include "model/inbounds/settings.h"
#include "model/protocols.h"
#include "runtime/forms.h"
#include "store/inbounds/earlier.h"
#include "store/inbounds/fallbacks.h"
#include "store/inbounds/rows.h"
#include "store/nodes/pending.h"
#include "store/nodes/seen.h"

namespace changes {
namespace {

// Returns whether the whole change was applied live.
bool switchHere(db::Handle& handle, runtime::Runtime& local, const Inbound& inbound) {
  // The inbound is taken out even if it is about to be enabled, so AddInbound starts from a clean
  // state. A handler that the core doesn't know counts as taken out, since that is the wanted
  // result.
  const auto stopped = local.DelInbound(Context(), inbound);
  const bool isGone = stopped || core::IsMissingHandlerErr(stopped.error());
  if (!isGone)
    logger::Debug("SetInboundEnable: DelInbound on {} failed: {}", local.Name(), stopped.error().Text);
  if (!inbound.Enable) return isGone;
  const auto form = runtime::BuildInboundForLocalRuntime(handle, inbound);
  if (!form) {
    logger::Debug("SetInboundEnable: build runtime config failed: {}", form.error().Text);
    return false;
  }
  const auto started = local.AddInbound(Context(), *form);
  if (!started)
    logger::Debug("SetInboundEnable: AddInbound on {} failed: {}", local.Name(), started.error().Text);
  // A failed removal doesn't stop the attempt to add, but it still makes the result false. The
  // caller then reports the inbound as one that the core may lack.
  return isGone && started;
}

// The new state is passed both as the earlier and as the wanted inbound. A failure is only logged,
// as the change is already committed by now.
void switchOnNode(runtime::Runtime& node, const Inbound& inbound) {
  logger::WarnIfFailed(node.UpdateInbound(Context(), inbound, inbound),
                       "SetInboundEnable: remote UpdateInbound on {} failed", node.Name());
}

// The settings may hold fallbacks, too: an earlier version left them there, and a node reports them in its
// settings. They are removed, or they would outlive the rows.
Result<void> dropOtherFallbacks(store::Write& write, std::int64_t id) {
  // An id without an inbound is no error here: there are no settings to tidy and no node to mark.
  auto found = store::GetInbound(write, id);
  if (!found && found.error().Is(db::NotFound)) return {};
  const Inbound inbound = TRY(std::move(found));
  // The search is only a cheap filter, as the word may also stand deeper in the settings. They are
  // written only if `erase` really removed a member at the top.
  if (inbound.Settings.Text.contains("\"fallbacks\""))  // or thousands of clients would be parsed for nothing
    if (auto settings = ParseJsonObject(inbound.Settings.Text); settings && settings->erase("fallbacks"))
      TRY(store::SetInboundSettings(write, id, WrittenJson(*settings)));
  return store::MarkNodeDirty(write, inbound.NodeID);
}

}  // namespace

Result<Inbounds::Surroundings> Inbounds::readSurroundings(const Draft& draft, const Inbound* old) const {
  Surroundings surroundings;
  surroundings.Ports = TRY(store::GetBuiltInPorts(sources_.Settings, sources_.EgressPort()));
  surroundings.Tags = TRY(store::GetReservedTags(sources_.Settings));
  const Inbound& inbound = draft.Inbound;
  // An inbound that already ran in the kernel has shown that the host can do it. The slow question
  // about what is missing is therefore asked only when an enabled inbound of this panel newly goes
  // there.
  const bool wasInKernel =
      old && old->Enable && RunsInKernel(old->Protocol, SettingsWithoutClients(old->Settings.Text));
  if (inbound.Enable && !inbound.NodeID && !wasInKernel &&
      RunsInKernel(inbound.Protocol, draft.Settings.Root()))
    surroundings.KernelModeLacks = sources_.KernelModeLacks();
  return surroundings;
}

Result<void> Inbounds::tryToServe(Draft& draft, const Inbound* old) const {
  if (!draft.Inbound.Enable) return {};
  draft.Finish();
  json::array fallbacks = old ? TRY(store::BuildFallbacksJSON(sources_.Database, old->Id)) : json::array();
  // `before` gets the stored fallbacks now, since the next line may replace the variable with
  // those of the draft.
  const core::Candidate before{old ? *old : Inbound(), fallbacks};
  if (draft.Fallbacks) fallbacks = store::SampleFallbacksJSON(draft.Inbound.Id, *draft.Fallbacks);
  // A disabled inbound wasn't being served, so it is not passed on as what was there before, and
  // none of its faults are excused by it.
  return tryServers({draft.Inbound, std::move(fallbacks)}, old && old->Enable ? &before : nullptr);
}

Result<void> Inbounds::tryServers(const core::Candidate& inbound, const core::Candidate* before) const {
  // The trial on the core is reached only if the panel's own server has raised no objection.
  TRY(TryOwnServer(inbound.Row, before ? &before->Row : nullptr, sources_.HoldsPort));
  return sources_.Trials.TryInbound(inbound, before);
}

Result<void> Inbounds::SetInboundEnable(std::int64_t id, bool enable) {
  const auto lock = sources_.Locks.LockInbound(id);
  const Inbound inbound = TRY(store::GetInbound(sources_.Database, id));
  // An inbound that is already in the wanted state causes no write, no notice and no restart of
  // its connections.
  if (inbound.Enable == enable) return {};
  const json::value settings = SettingsWithoutClients(inbound.Settings.Text);
  const auto ports = TRY(store::GetBuiltInPorts(sources_.Settings, sources_.EgressPort()));
  const runtime::PushPlan plan = TRY(sources_.Router.NodePushPlan(inbound));
  const json::array fallbacks = TRY(store::BuildFallbacksJSON(sources_.Database, id));
  // The trial runs here because it may take seconds, which would hold up a write. Its answer is
  // kept as a value and not returned yet.
  const Result<void> verdict = enable ? tryServers({inbound, fallbacks}, nullptr) : Result<void>();
  Inbound next = inbound;
  next.Enable = enable;
  TRY(sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    if (enable && !inbound.NodeID) TRY(store::CheckPortConflict(write, inbound, settings, ports));
    // A refusal by the trial ends the write here, before a row has changed but after the check of
    // ports has had its say.
    TRY(verdict);
    TRY(store::SetInboundEnable(write, id, enable));
    TRY(store::NoteSwitch(write, inbound, enable, hooks_.ToldOf));
    return store::NoteEdit(write, inbound, next);
  }));
  hooks_.InvalidateSubData();
  hooks_.NotifyPages(Stale::InboundFields);

  if (next.NodeID) {
    if (plan.Target) switchOnNode(*plan.Target, next);
    return {};
  }
  const bool isTaken = plan.Target && switchHere(sources_.Database, *plan.Target, next);
  // Also reached when there is no target at all: the core is then owed the change as if the live
  // switch had failed.
  if (!isTaken) hooks_.CoreMayLack("inbound " + inbound.Tag, Haste::Soon);
  // The core's side of such an inbound is separate from the inbound itself, so it is reported even
  // if the switch above went well.
  if (MtprotoRoutesThroughXray(inbound.Protocol, settings))
    hooks_.CoreMayLack("the way in for inbound " + inbound.Tag, Haste::AtOnce);
  return {};
}

Result<void> Inbounds::SetInboundSubSortIndex(std::int64_t id, std::int64_t index) {
  const auto lock = sources_.Locks.LockInbound(id);
  const Inbound inbound = TRY(store::GetInbound(sources_.Database, id));
  // This must come before the comparison. A request for 0 on an inbound that is stored with 1 is
  // then seen as no change.
  if (index == 0) index = 1;
  if (inbound.SubSortIndex == index) return {};
  const runtime::PushPlan plan = TRY(sources_.Router.NodePushPlan(inbound));
  Inbound next = inbound;
  next.SubSortIndex = index;
  TRY(sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    TRY(store::SetInboundSubSortIndex(write, id, index));
    return store::NoteEdit(write, inbound, next);
  }));
  hooks_.InvalidateSubData();
  hooks_.NotifyPages(Stale::InboundFields);

  // An inbound of this panel is done with the write, as its position matters to subscriptions and
  // not to the core.
  if (!inbound.NodeID || !plan.Target) return {};
  logger::WarnIfFailed(plan.Target->SetInboundSubSortIndex(Context(), inbound, index),
                       "SetInboundSubSortIndex: remote metadata update on {} failed", plan.Target->Name());
  return {};
}

Result<void> Inbounds::SetFallbacks(std::int64_t id, std::vector<InboundFallback> fallbacks) {
  const auto lock = sources_.Locks.LockInbound(id);
  // A disabled inbound isn't tried, as nothing serves it. For an enabled one, both candidates have
  // the same row and differ only in their fallbacks, so the trial can tell new faults from old
  // ones.
  if (const Inbound inbound = TRY(store::GetInbound(sources_.Database, id)); inbound.Enable) {
    json::array stored = TRY(store::BuildFallbacksJSON(sources_.Database, id));
    const core::Candidate before{inbound, std::move(stored)};
    TRY(sources_.Trials.TryInbound({inbound, store::SampleFallbacksJSON(id, fallbacks)}, &before));
  }
  TRY(sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    TRY(store::SetFallbacksOf(write, id, std::move(fallbacks)));
    return dropOtherFallbacks(write, id);
  }));
  hooks_.InvalidateSubData();
  // The lock from above is still held. `applyFallbacks` takes none itself, so whoever calls it
  // must hold the inbound's lock.
  applyFallbacks(id);
  return {};
}

// The fallbacks are a part of the inbound, which is replaced without closing its connections.
void Inbounds::applyFallbacks(std::int64_t id) {
  // The steps are in a lambda so that TRY can leave them with an error, which is then dealt with
  // in one place below. The row is read again, because the write may have changed its settings.
  const auto applied = [&]() -> Result<void> {
    auto found = store::GetInbound(sources_.Database, id);
    if (!found && found.error().Is(db::NotFound)) return {};  // deleted meanwhile
    const Inbound inbound = TRY(std::move(found));
    if (inbound.NodeID || !inbound.Enable || !IsServedByCore(inbound.Protocol)) return {};
    const auto core = TRY(sources_.Router.RuntimeFor(std::nullopt));
    return core->UpdateInbound(Context(), inbound,
                               TRY(runtime::BuildInboundForLocalRuntime(sources_.Database, inbound)));
  }();
  if (applied) return;
  logger::Debug("Unable to update the fallbacks of inbound {}: {}", id, applied.error().Text);
  hooks_.CoreMayLack(fmt::format("the fallbacks of inbound {}", id), Haste::Soon);
}

// Call it without the lock of another inbound.
void Inbounds::applyFallbacksOf(const std::vector<std::int64_t>& parents) {
  // Each lock is released before the next is taken, so two callers with the same parents in
  // different order can't block each other.
  for (const std::int64_t parent : parents) {
    const auto lock = sources_.Locks.LockInbound(parent);
    applyFallbacks(parent);
  }
}

}  // namespace changes
