#include "core/live/http3_port.h"

#include "base/logging/logger.h"
#include "core/config/bind_conflicts.h"
#include "core/live/diff.h"

namespace core {

Result<void> CheckHttp3Port(const Process& core, const InboundConfig& next) {
  if (!FindHttp3Socket(next)) return {};
  const auto connections = core.GetConnections();
  if (connections && connections->Obstacle().empty()) return {};
  return FailAs(NeedsRestart, "it would share port {} between the old and the new inbound", next.Port);
}

void FreeHttp3Port(const Process& core, const InboundConfig& next) {
  const auto socket = FindHttp3Socket(next);
  const auto connections = socket ? core.GetConnections() : nullptr;
  if (!connections) return;
  logger::WarnIfFailed(connections->Retire(*socket), "apps may reach the former inbound on port {}",
                       next.Port);
}

}  // namespace core
