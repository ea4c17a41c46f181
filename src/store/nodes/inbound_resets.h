// The queue of inbounds whose own counters were reset here, and have yet to be reset on their nodes. Until
// then a node reports the old ones. store/nodes/pending.h has the queue of clients.
#pragma once

#include "model/node_notes.h"
#include "store/writer.h"

namespace store {

// Does nothing for an inbound of this panel.
Result<void> QueueInboundReset(Write& write, std::int64_t inboundId);

// Queues the inbounds of all nodes.
Result<void> QueueAllInboundResets(Write& write);

struct QueuedInboundReset {
  PendingInboundReset Row;
  std::string Tag;  // of the inbound
};

Result<std::vector<QueuedInboundReset>> PendingInboundResets(db::Handle& handle, std::int64_t nodeId);

// Removes a delivered reset from the queue, unless it was queued again since it was read.
Result<void> RemoveInboundReset(Write& write, const PendingInboundReset& delivered);

}  // namespace store
