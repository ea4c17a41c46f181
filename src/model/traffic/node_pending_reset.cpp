/*
 * Gives a queued reset its column and JSON names. The table is static, as the returned span only
 * refers to it.
 */
#include "model/traffic/node_pending_reset.h"

std::span<const Field> NodePendingReset::Fields() {
  static constexpr Field fields[] = {
      Column<&NodePendingReset::Id>("id", "id"),
      Column<&NodePendingReset::NodeId>("node_id", "nodeId"),
      Column<&NodePendingReset::Email>("email", "email"),
      Column<&NodePendingReset::QueuedAt>("queued_at", "queuedAt"),
  };
  return fields;
}
