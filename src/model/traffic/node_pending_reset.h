// A traffic reset that a node has yet to be told.
#pragma once

#include "base/fields.h"
#include "base/time.h"

struct NodePendingReset {
  std::int64_t Id = 0;
  std::int64_t NodeId = 0;
  std::string Email;
  std::int64_t QueuedAt = 0;  // nanoseconds

  static constexpr const char* Table = "node_pending_resets";
  static std::span<const Field> Fields();
};
