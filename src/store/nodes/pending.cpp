/*
 * Keeps two kinds of marks for a node: config_dirty with config_dirty_at in its nodes row, and a
 * node_pending_resets row for each email that is to be reset there. A delivery reads them with
 * GetNodeSyncState or PendingNodeResets, and hands the times it has read back to ClearNodeDirty or
 * RemoveNodeResets, which clear a mark only if it still has that time. This works because marking
 * or queueing again always raises the time. Mind the units: config_dirty_at is in milliseconds,
 * queued_at of these resets in millionths of one.
 */
#include "store/nodes/pending.h"

#include "base/json/json.h"
#include "base/maps.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"

namespace store {
namespace {

using Dates = std::map<std::string, UnixMs>;

// The time always increases, so that a delivery in progress can detect that the reset was queued again.
Result<void> save(Write& write, const std::vector<NodePendingReset>& resets) {
  // A date in the past raises the time as well: if 9'000'000 is stored and a renewal due at
  // 5'000'000 comes in, the row gets 9'000'001.
  return db::InsertAll(
      write, resets,
      "ON CONFLICT(node_id, email) DO UPDATE SET queued_at = " +
          db::GreatestExpr(write, "excluded.queued_at", "node_pending_resets.queued_at + 1"));
}

// Resets are dated now, unless `dates` has the email. Whoever has left a node may come back before it has
// forgotten what he had used there.
Result<std::vector<std::int64_t>> queueMarks(Write& write, const std::string& condition,
                                             const std::string& list, const Dates& dates = {}) {
  // The first half finds the nodes whose inbounds the client is on, the second those that have
  // reported a row for him, whether he is still attached or not. UNION drops duplicates, so a
  // client on two inbounds of one node is queued there once.
  const std::string sql =
      "SELECT inbounds.node_id, clients.email FROM clients JOIN client_inbounds ON client_id = clients.id "
      "JOIN inbounds ON inbounds.id = inbound_id WHERE inbounds.node_id IS NOT NULL " +
      condition +
      " UNION SELECT there.node_id, clients.email FROM clients "
      "JOIN client_traffics own ON own.email = clients.email "
      "JOIN node_client_traffics there ON there.client_id = own.id WHERE there.row_id IS NOT NULL " +
      condition;
  // The condition stands in both halves of the query, so its list is bound twice. Without a
  // condition there is no placeholder to bind.
  const auto pairs = TRY((list.empty() ? write.Query<std::int64_t, std::string>(sql)
                                       : write.Query<std::int64_t, std::string>(sql, list, list)));
  std::vector<NodePendingReset> resets;
  std::unordered_set<std::int64_t> nodes;
  for (const auto& [node, email] : pairs) {
    const UnixMs queuedAt = ValueIn(dates, email).value_or(write.Now);
    // The factor leaves room for the steps of 1 that save() adds: a reset queued twice in
    // millisecond 5 goes from 5'000'000 to 5'000'001, which is still before millisecond 6.
    resets.push_back({.NodeId = node, .Email = email, .QueuedAt = queuedAt * 1'000'000});
    nodes.insert(node);
  }
  TRY(save(write, resets));
  return std::vector(nodes.begin(), nodes.end());
}

// The condition that a node gets no changes now. Binds the list of those that are held back.
std::string isAway(const db::Handle& handle) {
  // The outer parentheses are needed, as callers append AND. They also have to bind the list
  // first, since its placeholder comes before theirs.
  return "(NOT nodes.enable OR nodes.status <> 'online' OR " + db::InNumbers(handle, "nodes.id") + ")";
}

}  // namespace

Result<void> MarkNodeDirty(Write& write, std::optional<std::int64_t> nodeId) {
  if (nodeId.value_or(0) <= 0) return {};
  // The time always increases, so that a delivery in progress can detect the newer change.
  return db::Send(write,
                  "UPDATE nodes SET config_dirty = ?, config_dirty_at = " +
                      db::GreatestExpr(write, "?", "(config_dirty_at + 1)") + " WHERE id = ?",
                  true, write.Now, *nodeId);
}

bool AnyNodePending(db::Handle& handle, const std::vector<std::int64_t>& inboundIds, const NodeIds& away) {
  const auto pending = handle.Query<std::int64_t>(
      "SELECT nodes.id FROM nodes JOIN inbounds ON inbounds.node_id = nodes.id WHERE " + isAway(handle) +
          " AND " + db::InNumbers(handle, "inbounds.id") + " LIMIT 1",
      db::List(away), db::List(inboundIds));
  return pending && !pending->empty();
}

bool HasPendingNode(db::Handle& handle, const std::string& email, const NodeIds& away) {
  const auto pending = handle.Query<std::int64_t>(
      "SELECT nodes.id FROM nodes JOIN inbounds ON inbounds.node_id = nodes.id "
      "JOIN client_inbounds ON client_inbounds.inbound_id = inbounds.id "
      "JOIN clients ON clients.id = client_inbounds.client_id WHERE " +
          isAway(handle) + " AND clients.email = ? LIMIT 1",
      db::List(away), email);
  return pending && !pending->empty();
}

// AND binds tighter than OR, so only the dirty mark depends on the node being away. A queued reset
// counts for any node, even one that is online. `since` is scaled for node_pending_resets alone,
// as the queue of inbounds is compared in plain milliseconds.
bool WaitsForNode(db::Handle& handle, UnixMs since, const NodeIds& away) {
  const auto waiting = handle.Query<std::int64_t>(
      "SELECT id FROM nodes WHERE " + isAway(handle) +
          " AND config_dirty AND config_dirty_at >= ? OR "
          "id IN (SELECT node_id FROM node_pending_resets WHERE queued_at >= ?) OR "
          "id IN (SELECT node_id FROM inbounds JOIN node_pending_inbound_resets ON inbound_id = inbounds.id "
          "WHERE queued_at >= ?) LIMIT 1",
      db::List(away), since, since * 1'000'000, since);
  return waiting && !waiting->empty();
}

Result<NodeSyncState> GetNodeSyncState(db::Handle& handle, std::int64_t nodeId) {
  if (nodeId <= 0) return Fail("invalid node id");
  const auto states = TRY((handle.Query<bool, std::string, bool, UnixMs>(
      "SELECT enable, status, config_dirty, config_dirty_at FROM nodes WHERE id = ?", nodeId)));
  if (states.empty()) return FailAs(db::NotFound, "record not found");
  const auto& [enable, status, dirty, dirtyAt] = states.front();
  return NodeSyncState{.Enable = enable, .Status = status, .Dirty = dirty, .DirtyAt = dirtyAt};
}

// Leaves config_dirty_at as it is, so the next mark still gets a greater time. If the node was
// marked again after `dirtyAt` was read, say 1001 instead of 1000, no row matches and it stays
// dirty.
Result<void> ClearNodeDirty(Write& write, std::int64_t nodeId, UnixMs dirtyAt) {
  return db::Send(write, "UPDATE nodes SET config_dirty = ? WHERE id = ? AND config_dirty_at = ?", false,
                  nodeId, dirtyAt);
}

Result<std::vector<std::int64_t>> QueueNodeResets(Write& write, const std::vector<std::string>& emails,
                                                  std::optional<UnixMs> dueAt) {
  // Without `dueAt` this stays empty, and queueMarks falls back to the time of the write.
  Dates dates;
  if (dueAt)
    for (const std::string& email : emails) dates[email] = *dueAt;
  return queueMarks(write, "AND " + db::In(write, "clients.email"), db::List(emails), dates);
}

Result<std::vector<std::int64_t>> QueueAllNodeResets(Write& write) { return queueMarks(write, "", ""); }

Result<void> QueueRenewalResets(Write& write, const std::map<std::string, UnixMs>& renewed) {
  return queueMarks(write, "AND " + db::In(write, "clients.email"), db::List(KeysOf(renewed)), renewed);
}

// Doesn't look up whether the node serves these clients, unlike queueMarks. The caller has to
// know.
Result<void> QueueResetsOnNode(Write& write, std::int64_t nodeId, const std::vector<std::string>& emails) {
  std::vector<NodePendingReset> resets;
  for (const std::string& email : emails)
    resets.push_back({.NodeId = nodeId, .Email = email, .QueuedAt = write.Now * 1'000'000});
  return save(write, resets);
}

// Queueing again updates the row in place and keeps its id, so it doesn't move a reset to the end.
Result<std::vector<NodePendingReset>> PendingNodeResets(db::Handle& handle, std::int64_t nodeId) {
  return db::Find<NodePendingReset>(handle, "WHERE node_id = ? ORDER BY id", nodeId);
}

Result<bool> HasResetsBefore(db::Handle& handle, std::int64_t nodeId, UnixMs time) {
  const auto old = TRY(handle.Query<std::int64_t>(
      "SELECT id FROM node_pending_resets WHERE node_id = ? AND queued_at < ? LIMIT 1", nodeId,
      time * 1'000'000));
  return !old.empty();
}

Result<void> QueueForRenamed(Write& write, const std::vector<NodePendingReset>& missing) {
  if (missing.empty()) return {};
  std::vector<std::int64_t> ids;
  for (const NodePendingReset& reset : missing) ids.push_back(reset.Id);
  // Raising queued_at by 1 is enough: RemoveNodeResets, called afterwards with the times read
  // before, no longer finds the pair of id and time. Only clients who are still on an inbound of
  // the node under their present email are spared this way. The resets of deleted ones keep their
  // time and can be removed.
  return db::Send(
      write,
      "UPDATE node_pending_resets SET queued_at = queued_at + 1 WHERE (node_id, email) IN "
      "(SELECT there.node_id, own.email FROM node_client_traffics there "
      "JOIN client_traffics own ON own.id = there.client_id JOIN clients ON clients.email = own.email "
      "JOIN client_inbounds link ON link.client_id = clients.id "
      "JOIN inbounds ON inbounds.id = link.inbound_id AND inbounds.node_id = there.node_id "
      "WHERE there.row_id IS NOT NULL) AND " +
          db::InNumbers(write, "id"),
      db::List(ids));
}

Result<void> RemoveNodeResets(Write& write, const std::vector<NodePendingReset>& delivered) {
  if (delivered.empty()) return {};
  // The order is that of the columns given below: name, reset_id, queued. The join uses only the
  // last two.
  json::array resets;
  for (const NodePendingReset& reset : delivered)
    resets.push_back(json::array{reset.Email, reset.Id, reset.QueuedAt});
  return db::Send(write,
                  "DELETE FROM node_pending_resets WHERE id IN (SELECT now.id FROM node_pending_resets now "
                  "JOIN " +
                      db::Given(write, "name", {"reset_id", "queued"}) +
                      " ON now.id = given.reset_id AND now.queued_at = given.queued)",
                  CompactJson(resets));
}

}  // namespace store
