/*
 * Deletes inbounds in two stages. First remove() takes the inbound out of the database under its
 * lock and stops it if it is local. For an inbound on a node it returns an action that the caller
 * runs later, without the lock, to delete it there. The callers also apply the fallbacks of the
 * parents that remove() collected and notify the pages, once for a whole batch.
 */
#include "base/logging/logger.h"
#include "base/threads/parallel.h"
#include "changes/inbounds/inbounds.h"
#include "core/api/client.h"
#include "db/record.h"
#include "model/inbounds/settings.h"
#include "store/clients/deletion.h"
#include "store/directory/rows.h"
#include "store/inbounds/fallbacks.h"
#include "store/inbounds/rows.h"
#include "store/nodes/inbounds.h"
#include "store/nodes/pending.h"

namespace changes {
namespace {

// Returns whether the inbound is now absent from the target.
bool deleteOn(runtime::Runtime& target, const Inbound& inbound) {
  const auto deleted = target.DelInbound(Context(), inbound);
  // A target that doesn't know the inbound has nothing left to delete, so this counts as success.
  if (!deleted && !core::IsMissingHandlerErr(deleted.error())) {
    logger::Warning("DelInbound on {} failed after commit: {}", target.Name(), deleted.error().Text);
    return false;
  }
  logger::Debug("Inbound deleted on {}: {}", target.Name(), inbound.Tag);
  return true;
}

// An inbound that was created meanwhile with the same tag may have been deleted on the node in its place.
Result<void> pushSuccessor(db::Handle& handle, store::Writer& writer, const Inbound& inbound) {
  // The node is called after the lock is released, so a new inbound may have taken the tag by
  // then. Marking the node dirty leaves a record that it has to be synced again, which would bring
  // the new one back.
  const auto present = TRY(store::GetInboundsOfNode(handle, *inbound.NodeID));
  if (std::ranges::find(present, inbound.Tag, &store::NodeInbound::Tag) == present.end()) return {};
  return writer.Run([&](store::Write& write) { return store::MarkNodeDirty(write, inbound.NodeID); });
}

}  // namespace

std::span<const Field> BulkDelInboundReport::Fields() {
  // Static, because the returned span refers to the array after the call.
  static constexpr Field fields[] = {
      Key<&BulkDelInboundReport::Id>("id"),
      Key<&BulkDelInboundReport::Reason>("reason"),
  };
  return fields;
}

std::span<const Field> BulkDelInboundResult::Fields() {
  static constexpr Field fields[] = {
      Key<&BulkDelInboundResult::Deleted>("deleted"),
      Nested<&BulkDelInboundResult::Skipped>("skipped").OmitEmpty(),
  };
  return fields;
}

Result<void> Inbounds::DelInbound(std::int64_t id, Sender sender) {
  std::vector<std::int64_t> parents;
  // An error ends the call here, before anything is applied or announced.
  const NodeAction action = TRY(remove(id, sender, parents));
  applyFallbacksOf(parents);
  if (action) action();
  hooks_.NotifyPages(Stale::Inbounds);
  return {};
}

// One failure doesn't stop the others: it is listed under Skipped with its reason, and each id has
// a write of its own. An id that isn't found counts as deleted, as remove() succeeds for it.
BulkDelInboundResult Inbounds::DelInbounds(const std::vector<std::int64_t>& ids) {
  BulkDelInboundResult result;
  std::vector<NodeAction> actions;
  std::vector<std::int64_t> parents;
  for (const std::int64_t id : ids) {
    auto removed = remove(id, Sender::Panel, parents);
    if (!removed) {
      result.Skipped.push_back({id, removed.error().Text});
      continue;
    }
    ++result.Deleted;
    // The action is empty for local inbounds, and for those whose node has no target.
    if (*removed) actions.push_back(*std::move(removed));
  }
  applyFallbacksOf(parents);
  Parallel(actions.size(), nodesAtOnce, [&](std::size_t i) { actions[i](); });
  hooks_.NotifyPages(Stale::Inbounds);
  return result;
}

// `parents` receives the inbounds whose fallbacks led to this one.
Result<Inbounds::NodeAction> Inbounds::remove(std::int64_t id, Sender sender,
                                              std::vector<std::int64_t>& parents) {
  const auto lock = sources_.Locks.LockInbound(id);
  auto found = store::GetInbound(sources_.Database, id);
  // A missing inbound is no error. The delete still runs for its id, and the empty action tells
  // the caller that no node needs a call. Other errors are returned further down.
  if (!found && found.error().Is(db::NotFound)) {
    logger::Debug("DelInbound: inbound not found, id: {}", id);
    TRY(sources_.Writer.Run([&](store::Write& write) { return store::DeleteInbound(write, id); }));
    hooks_.InvalidateSubData();
    return NodeAction();
  }
  Inbound inbound = TRY(std::move(found));
  const auto plan = sources_.Router.NodePushPlan(inbound);
  logger::WarnIfFailed(plan, "DelInbound: {}runtime lookup failed, deleting central row anyway",
                       inbound.NodeID ? "node " : "");
  // A failed lookup must not keep the inbound in the database. With no target, a local inbound is
  // left to the core's next update, and a node's to the dirty mark set by erase().
  const std::shared_ptr<runtime::Runtime> target = plan ? plan->Target : nullptr;
  bool areRulesChanged = false;
  TRY(sources_.Writer.Run([&](store::Write& write) -> Result<void> {
    // Read before erase(), while the inbound and its clients are still attached.
    const auto leaving = TRY(store::AttachedEmails(write, id));
    areRulesChanged = TRY(erase(write, inbound, parents));
    return sender == Sender::Master ? store::MarkSyncOrphans(write, leaving) : Result<void>();
  }));
  hooks_.InvalidateSubData();

  if (!inbound.NodeID) stop(inbound, target.get());
  if (areRulesChanged) hooks_.CoreMayLack("rules without inbound " + inbound.Tag, Haste::Soon);
  if (!inbound.NodeID || !target) return NodeAction();
  // Runs after this function has returned, so it owns the inbound and shares the target. The move
  // must stay the last use of `inbound`. The action also uses `this`, and so must not outlive the
  // object.
  return NodeAction([this, target, inbound = std::move(inbound)] {
    deleteOn(*target, inbound);
    logger::WarnIfFailed(pushSuccessor(sources_.Database, sources_.Writer, inbound),
                         "DelInbound: mark node dirty failed");
  });
}

// Returns whether the core's rules have changed.
Result<bool> Inbounds::erase(store::Write& write, const Inbound& inbound,
                             std::vector<std::int64_t>& parents) const {
  // The parents have to be found before the delete, as they are looked up through the inbound.
  // They are appended, so that a batch gathers them from several calls.
  const auto followed = TRY(store::FollowingParents(write, inbound.Id));
  parents.insert(parents.end(), followed.begin(), followed.end());
  TRY(store::DeleteInbound(write, inbound.Id));
  TRY(store::MarkNodeDirty(write, inbound.NodeID));
  return core::RemoveInboundTagReferences(write, sources_.Settings, inbound.Tag);
}

void Inbounds::stop(const Inbound& inbound, runtime::Runtime* target) {
  // A disabled inbound counts as gone without a call, and one without a target as not gone.
  // MTProto that is routed through Xray needs the core's update even after a successful delete.
  const bool isGone = !inbound.Enable || (target && deleteOn(*target, inbound));
  if (!isGone || MtprotoRoutesThroughXray(inbound.Protocol, SettingsWithoutClients(inbound.Settings.Text)))
    hooks_.CoreMayLack("the end of inbound " + inbound.Tag, Haste::Soon);
}

}  // namespace changes
