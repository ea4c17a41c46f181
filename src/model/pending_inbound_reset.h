// The reset of an inbound's own counters, which its node has yet to make.
#pragma once

#include "base/json/fields.h"

struct PendingInboundReset {
  std::int64_t Id = 0;
  std::int64_t InboundId = 0;
  std::int64_t QueuedAt = 0;  // grows each time that the reset is queued again

  static constexpr const char* Table = "node_pending_inbound_resets";
  static std::span<const Field> Fields();
};
