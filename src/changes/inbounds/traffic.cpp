#include "base/logger.h"
#include "changes/clients/fanout.h"
#include "changes/inbounds/inbounds.h"
#include "store/client_lookups.h"

namespace changes {
namespace {

constexpr int nodesAtOnce = 32;

}  // namespace

Result<void> Inbounds::ResetInboundTraffic(std::int64_t id) {
  const Inbound inbound = TRY(parts_.Writer.Run([&](store::Write& write) -> Result<Inbound> {
    TRY(write.Execute("UPDATE inbounds SET up = 0, down = 0 WHERE id = ?", id));
    return store::GetInbound(write, id);
  }));
  if (!inbound.NodeID) return {};
  const auto node = parts_.Router.RuntimeFor(inbound.NodeID);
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
  TRY(parts_.Writer.Run([](store::Write& write) -> Result<void> {
    TRY(write.Execute("UPDATE inbounds SET up = 0, down = 0, last_traffic_reset_time = ? WHERE user_id > 0",
                      write.Now));
    return {};
  }));
  const auto nodes = parts_.Database.Query<std::int64_t>("SELECT id FROM nodes ORDER BY id");
  if (!nodes) return {};
  OnInbounds(
      *nodes,
      [&](std::int64_t id) -> Result<void> {
        const auto node = TRY(parts_.Router.RuntimeFor(id));
        if (const auto told = node->ResetAllTraffics(Context()); !told)
          logger::Warning("ResetAllTraffics: remote propagation to {} failed: {}", node->Name(),
                          told.error().Text);
        return {};
      },
      nodesAtOnce);
  return {};
}

}  // namespace changes
