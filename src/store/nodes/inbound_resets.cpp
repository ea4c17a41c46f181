/*
 * Keeps one queue row per inbound on a node whose counters were reset. Queuing stamps the row with
 * a time, reading hands that time out, and removal needs it back, so the stamp tells a delivered
 * reset from a later one.
 */
#include "store/nodes/inbound_resets.h"

#include "db/expressions.h"
#include "db/record.h"

namespace store {
namespace {

Result<void> queue(Write& write, const std::vector<std::int64_t>& inboundIds) {
  std::vector<PendingInboundReset> resets;
  for (const std::int64_t id : inboundIds) resets.push_back({.InboundId = id, .QueuedAt = write.Now});
  // The stamp must grow each time, even within one millisecond or after the clock went back: with
  // 1000 stored and 1000 now, it becomes 1001.
  return db::InsertAll(
      write, resets,
      "ON CONFLICT(inbound_id) DO UPDATE SET queued_at = " +
          db::GreatestExpr(write, "excluded.queued_at", "node_pending_inbound_resets.queued_at + 1"));
}

}  // namespace

Result<void> QueueInboundReset(Write& write, std::int64_t inboundId) {
  return queue(write, TRY(write.Query<std::int64_t>(
                          "SELECT id FROM inbounds WHERE node_id IS NOT NULL AND id = ?", inboundId)));
}

Result<void> QueueAllInboundResets(Write& write) {
  return queue(write, TRY(write.Query<std::int64_t>("SELECT id FROM inbounds WHERE node_id IS NOT NULL")));
}

Result<std::vector<QueuedInboundReset>> PendingInboundResets(db::Handle& handle, std::int64_t nodeId) {
  std::vector<QueuedInboundReset> resets;
  for (auto& [id, inboundId, queuedAt, tag] :
       TRY((handle.Query<std::int64_t, std::int64_t, std::int64_t, std::string>(
           "SELECT queued.id, inbound_id, queued_at, tag FROM node_pending_inbound_resets queued "
           "JOIN inbounds ON inbounds.id = inbound_id WHERE node_id = ? ORDER BY queued.id",
           nodeId))))
    resets.push_back({{.Id = id, .InboundId = inboundId, .QueuedAt = queuedAt}, std::move(tag)});
  return resets;
}

Result<void> RemoveInboundReset(Write& write, const PendingInboundReset& delivered) {
  // If the reset was read at 1000 and queued again as 1001, this matches no row, and the later
  // reset stays queued.
  return write.Execute("DELETE FROM node_pending_inbound_resets WHERE id = ? AND queued_at = ?", delivered.Id,
                       delivered.QueuedAt);
}

}  // namespace store
