#include "base/logging/logger.h"
#include "base/threads/parallel.h"
#include "changes/inbounds/inbounds.h"
#include "store/inbounds/rows.h"
#include "store/nodes/inbound_resets.h"
#include "store/nodes/inbounds.h"

namespace changes {
namespace {

// A node that has reset all its inbounds at once needs no reset of each.
Result<void> resetAllOn(runtime::Runtime& node, std::int64_t nodeId, db::Handle& handle,
                        store::Writer& writer) {
  const auto queued = TRY(store::PendingInboundResets(handle, nodeId));
  TRY(node.ResetAllTraffics(Context()));
  return writer.Run([&](store::Write& write) -> Result<void> {
    for (const auto& reset : queued) TRY(store::RemoveInboundReset(write, reset.Row));
    return {};
  });
}

}  // namespace

Result<void> Inbounds::ResetInboundTraffic(std::int64_t id) {
  hooks_.BookTraffic();
  const Inbound inbound = TRY(sources_.Writer.Run([&](store::Write& write) -> Result<Inbound> {
    TRY(store::ResetInboundTraffic(write, id));
    TRY(store::QueueInboundReset(write, id));
    return store::GetInbound(write, id);
  }));
  hooks_.CoreMayLack("an inbound whose traffic was reset", Haste::Soon);
  if (inbound.NodeID) hooks_.DeliverNodeResets({*inbound.NodeID});
  return {};
}

Result<void> Inbounds::ResetAllTraffics() {
  hooks_.BookTraffic();
  TRY(sources_.Writer.Run([](store::Write& write) -> Result<void> {
    TRY(store::ResetTrafficOfAllInbounds(write));
    return store::QueueAllInboundResets(write);
  }));
  hooks_.CoreMayLack("inbounds whose traffic was reset", Haste::Soon);
  const auto nodeIds = store::GetNodeIds(sources_.Database).value_or(std::vector<std::int64_t>());
  Parallel(nodeIds.size(), nodesAtOnce, [&](std::size_t i) {
    const auto node = sources_.Router.RuntimeFor(nodeIds[i]);
    if (!node) return;
    logger::WarnIfFailed(resetAllOn(**node, nodeIds[i], sources_.Database, sources_.Writer),
                         "ResetAllTraffics: remote propagation to {} failed", (*node)->Name());
  });
  return {};
}

}  // namespace changes
