#include "base/logger.h"
#include "base/parallel.h"
#include "changes/inbounds/inbounds.h"
#include "store/inbounds/rows.h"
#include "store/nodes/inbounds.h"

namespace changes {

Result<void> Inbounds::ResetInboundTraffic(std::int64_t id) {
  const Inbound inbound = TRY(sources_.Writer.Run([&](store::Write& write) -> Result<Inbound> {
    TRY(store::ResetInboundTraffic(write, id));
    return store::GetInbound(write, id);
  }));
  hooks_.NeedRestart();
  if (!inbound.NodeID) return {};
  const auto node = sources_.Router.RuntimeFor(inbound.NodeID);
  if (!node) {
    logger::Warning("ResetInboundTraffic: runtime lookup failed: {}", node.error().Text);
    return {};
  }
  if (const auto told = (*node)->ResetInboundTraffic(Context(), inbound); !told)
    logger::Warning("ResetInboundTraffic: remote propagation to {} failed: {}", (*node)->Name(),
                    told.error().Text);
  return {};
}

Result<void> Inbounds::ResetAllTraffics() {
  TRY(sources_.Writer.Run(store::ResetTrafficOfAllInbounds));
  hooks_.NeedRestart();
  const auto nodeIds = store::GetNodeIds(sources_.Database).value_or(std::vector<std::int64_t>());
  Parallel(nodeIds.size(), nodesAtOnce, [&](std::size_t i) {
    const auto node = sources_.Router.RuntimeFor(nodeIds[i]);
    if (!node) return;
    if (const auto told = (*node)->ResetAllTraffics(Context()); !told)
      logger::Warning("ResetAllTraffics: remote propagation to {} failed: {}", (*node)->Name(),
                      told.error().Text);
  });
  return {};
}

}  // namespace changes
