#include "model/pending_inbound_reset.h"

std::span<const Field> PendingInboundReset::Fields() {
  static constexpr Field fields[] = {
      Column<&PendingInboundReset::Id>("id", "id"),
      Column<&PendingInboundReset::InboundId>("inbound_id", "inboundId").Unique(),
      Column<&PendingInboundReset::QueuedAt>("queued_at", "queuedAt"),
  };
  return fields;
}
