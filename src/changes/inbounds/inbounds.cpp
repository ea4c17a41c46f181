#include "changes/inbounds/inbounds.h"

#include "base/logger.h"
#include "changes/clients/fanout.h"
#include "core/api.h"
#include "db/record.h"
#include "model/sub_balancer.h"
#include "runtime/forms.h"
#include "store/client_lookups.h"
#include "store/fallbacks.h"
#include "store/hosts.h"
#include "store/inbound_clients.h"
#include "store/node_marks.h"

namespace changes {
namespace {

constexpr int nodesAtOnce = 32;

Result<void> leaveBalancers(store::Write& write, std::int64_t id) {
  for (SubBalancer& balancer : TRY(db::Find<SubBalancer>(write, "")))
    if (std::erase(balancer.InboundIds, id) > 0) TRY(db::Save(write, balancer));
  return {};
}

// The first inbound of a panel is always number 1.
Result<void> restartIds(store::Write& write) {
  if (write.IsPostgres() || !TRY(write.Query<std::int64_t>("SELECT id FROM inbounds LIMIT 1")).empty())
    return {};
  TRY(write.Execute("DELETE FROM sqlite_sequence WHERE name = ?", std::string("inbounds")));
  return {};
}

bool isGone(const Result<void>& removed) { return removed || core::IsMissingHandlerErr(removed.error()); }

}  // namespace

std::span<const Field> BulkDelInboundReport::Fields() {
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

Result<void> Inbounds::DelInbound(std::int64_t id) {
  const auto removed = remove(id);
  hooks_.InvalidateSubData();
  if (!removed) return tl::unexpected(removed.error());
  if (*removed) (*removed)();
  return {};
}

BulkDelInboundResult Inbounds::DelInbounds(const std::vector<std::int64_t>& ids) {
  BulkDelInboundResult result;
  std::map<std::int64_t, NodeAction> actions;
  std::vector<std::int64_t> onNodes;
  for (const std::int64_t id : ids) {
    auto removed = remove(id);
    if (!removed) {
      result.Skipped.push_back({id, removed.error().Text});
      continue;
    }
    ++result.Deleted;
    if (*removed && actions.emplace(id, *std::move(removed)).second) onNodes.push_back(id);
  }
  OnInbounds(
      onNodes,
      [&](std::int64_t id) {
        actions.at(id)();
        return Result<void>();
      },
      nodesAtOnce);
  hooks_.InvalidateSubData();
  return result;
}

Result<Inbounds::NodeAction> Inbounds::remove(std::int64_t id) {
  const auto lock = parts_.Locks.LockInbound(id);
  const auto inbound = store::GetInbound(parts_.Database, id);
  if (!inbound) {
    logger::Debug("DelInbound: inbound not found, id: {}", id);
    TRY(parts_.Writer.Run([&](store::Write& write) { return removeRows(write, id, std::nullopt); }));
    return NodeAction();
  }
  const auto plan = parts_.Router.NodePushPlan(*inbound);
  if (!plan)
    logger::Warning("DelInbound: runtime lookup failed, deleting central row anyway: {}", plan.error().Text);
  const std::shared_ptr<runtime::Runtime> target = plan ? plan->Target : nullptr;
  TRY(parts_.Writer.Run([&](store::Write& write) { return removeRows(write, id, inbound->NodeID); }));

  if (!inbound->NodeID) stop(*inbound, target.get());
  if (!inbound->Tag.empty()) {
    const auto changed = parts_.Template.RemoveInboundTagReferences(inbound->Tag);
    if (!changed)
      logger::Warning("DelInbound: sync routing on inbound delete failed: {}", changed.error().Text);
    else if (*changed) hooks_.NeedRestart();
  }
  if (!inbound->NodeID || !target) return NodeAction();
  return NodeAction([target, inbound = *inbound] {
    if (const auto removed = target->DelInbound(Context(), inbound); !removed)
      logger::Warning("DelInbound on {} failed after commit: {}", target->Name(), removed.error().Text);
  });
}

Result<void> Inbounds::removeRows(store::Write& write, std::int64_t id, std::optional<std::int64_t> nodeId) {
  TRY(store::DetachInbound(write, id));
  TRY(write.Execute("DELETE FROM inbounds WHERE id = ?", id));
  TRY(store::DeleteHosts(write, "inbound_id = ?", id));
  TRY(leaveBalancers(write, id));
  TRY(restartIds(write));
  return store::MarkNodeDirty(write, nodeId);
}

void Inbounds::stop(const Inbound& inbound, runtime::Runtime* target) {
  if (MtprotoRoutesThroughXray(inbound)) hooks_.NeedRestart();
  if (!inbound.Enable) return;
  if (!target) return hooks_.NeedRestart();
  const auto stopped = target->DelInbound(Context(), inbound);
  if (isGone(stopped)) return;
  logger::Warning("DelInbound on {} failed after commit: {}", target->Name(), stopped.error().Text);
  hooks_.NeedRestart();
}

Result<void> Inbounds::SetInboundEnable(std::int64_t id, bool enable) {
  const auto lock = parts_.Locks.LockInbound(id);
  Inbound inbound = TRY(store::GetInbound(parts_.Database, id));
  if (inbound.Enable == enable) return {};
  const auto ports = TRY(store::GetBuiltInPorts(parts_.Settings));
  const runtime::PushPlan plan = TRY(parts_.Router.NodePushPlan(inbound));
  TRY(parts_.Writer.Run([&](store::Write& write) -> Result<void> {
    const bool binds = enable && !inbound.NodeID;
    const std::string conflict = binds ? TRY(store::FindPortConflict(write, inbound, ports)) : "";
    if (!conflict.empty()) return Fail("{}\n", conflict);
    TRY(write.Execute("UPDATE inbounds SET enable = ? WHERE id = ?", enable, id));
    return store::MarkNodeDirty(write, inbound.NodeID);
  }));
  hooks_.InvalidateSubData();
  inbound.Enable = enable;
  if (inbound.NodeID) {
    if (!plan.Target) return {};
    if (const auto told = plan.Target->UpdateInbound(Context(), inbound, inbound); !told)
      logger::Warning("SetInboundEnable: remote UpdateInbound on {} failed: {}", plan.Target->Name(),
                      told.error().Text);
    return {};
  }
  if (MtprotoRoutesThroughXray(inbound)) hooks_.NeedRestart();
  const auto applied = [&]() -> Result<void> {
    if (!plan.Target) return Fail("no runtime");
    const auto stopped = plan.Target->DelInbound(Context(), inbound);
    if (!isGone(stopped)) return stopped;
    if (!enable) return {};
    return plan.Target->AddInbound(Context(),
                                   TRY(runtime::BuildInboundForLocalRuntime(parts_.Database, inbound)));
  }();
  if (applied) return {};
  logger::Debug("SetInboundEnable: inbound {}: {}", id, applied.error().Text);
  hooks_.NeedRestart();
  return {};
}

Result<void> Inbounds::SetInboundSubSortIndex(std::int64_t id, std::int64_t index) {
  const auto lock = parts_.Locks.LockInbound(id);
  const Inbound inbound = TRY(store::GetInbound(parts_.Database, id));
  if (index == 0) index = 1;
  if (inbound.SubSortIndex == index) return {};
  TRY(parts_.Writer.Run([&](store::Write& write) -> Result<void> {
    TRY(write.Execute("UPDATE inbounds SET sub_sort_index = ? WHERE id = ?", index, id));
    return store::MarkNodeDirty(write, inbound.NodeID);
  }));
  hooks_.InvalidateSubData();
  if (!inbound.NodeID) return {};
  const runtime::PushPlan plan = TRY(parts_.Router.NodePushPlan(inbound));
  if (!plan.Target) return {};
  if (const auto told = plan.Target->SetInboundSubSortIndex(Context(), inbound, index); !told)
    logger::Warning("SetInboundSubSortIndex: remote metadata update on {} failed: {}", plan.Target->Name(),
                    told.error().Text);
  return {};
}

// A node gets the rows inside the settings and sends those back, so an earlier copy there would outlive them.
Result<void> Inbounds::SetFallbacks(std::int64_t id, std::vector<InboundFallback> fallbacks) {
  const auto lock = parts_.Locks.LockInbound(id);
  TRY(parts_.Writer.Run([&](store::Write& write) -> Result<void> {
    TRY(store::SetFallbacksByMaster(write, id, std::move(fallbacks)));
    const auto masters = TRY(db::Find<Inbound>(write, "WHERE id = ? AND node_id IS NOT NULL", id));
    for (const Inbound& master : masters) {
      if (auto settings = ParseJsonObject(master.Settings.Text); settings && settings->erase("fallbacks"))
        TRY(write.Execute("UPDATE inbounds SET settings = ? WHERE id = ?", WrittenJson(*settings), id));
      TRY(store::MarkNodeDirty(write, master.NodeID));
    }
    return {};
  }));
  hooks_.NeedRestart();
  return {};
}

}  // namespace changes
