/*
 * Keeps the rows of nodes and, when a node turns out to hold other data than before, resets what
 * other tables say about it. Two events set that off: UpdateHeartbeat sees another GUID, and
 * NoteNodeData sees another data id. Both end in addInboundsAnew, but the first deletes what was
 * seen on the node, while the second goes through PushAllAnew, which keeps those rows and blanks
 * their contents. Every step stops at the first error, and the order of the statements matters
 * wherever one reads what a later one overwrites or deletes.
 */
#include "store/nodes/rows.h"

#include "db/record.h"
#include "store/nodes/pending.h"

namespace store {
namespace {

// Has the node get this panel's inbounds as if they were new, even those that it seems to have deleted.
Result<void> addInboundsAnew(Write& write, std::int64_t nodeId, const std::string& guid) {
  // An inbound's origin may be filed under the node's GUID or under the key made from its id, so
  // both are cleared. Inbounds with any other origin keep it.
  TRY(write.Execute(
      "UPDATE inbounds SET origin_node_guid = '' WHERE node_id = ? AND origin_node_guid IN (?, ?)", nodeId,
      guid, NodeKey(nodeId)));
  return MarkNodeDirty(write, nodeId);
}

// What was pushed to the old panel or taken over from it says nothing about the new one.
Result<void> forgetPanel(Write& write, std::int64_t nodeId, const std::string& guid) {
  TRY(write.Execute("DELETE FROM node_seen_inbounds WHERE node_id = ?", nodeId));
  TRY(write.Execute("DELETE FROM node_client_traffics WHERE node_id = ?", nodeId));
  // Without these rows NotedMarks gives "" and CompareMarks answers None, so the new panel isn't
  // taken for an older copy of the old one.
  TRY(write.Execute("DELETE FROM node_sync_marks WHERE node_id = ?", nodeId));
  return addInboundsAnew(write, nodeId, guid);
}

}  // namespace

Result<Node> GetNode(db::Handle& handle, std::int64_t id) {
  return db::First<Node>(handle, "WHERE id = ?", id);
}

Result<std::vector<Node>> GetNodes(db::Handle& handle) { return db::Find<Node>(handle, "ORDER BY id"); }

// The ciphertext is bound to the id, which the row must have first.
Result<std::int64_t> InsertNode(Write& write, const Codec& codec, Node node) {
  // The row is inserted with an empty token, so the plain text never gets into the table, not even
  // until the update below.
  const std::string token = std::exchange(node.ApiToken, "");
  node.CreatedAt = node.UpdatedAt = write.Now;
  const std::int64_t id = TRY(db::Insert(write, node));
  const std::string sealed = TRY(codec.Encrypt(id, token));
  TRY(write.Execute("UPDATE nodes SET api_token = ? WHERE id = ?", sealed, id));
  return id;
}

Result<void> SaveNode(Write& write, const Node& node) { return db::Save(write, node); }

Result<void> SetNodeEnable(Write& write, std::int64_t id, bool enable) {
  return write.Execute("UPDATE nodes SET enable = ? WHERE id = ?", enable, id);
}

Result<bool> HasOtherNodeWithGuid(db::Handle& handle, std::int64_t id, const std::string& guid) {
  const auto others =
      TRY(handle.Query<int>("SELECT 1 FROM nodes WHERE guid = ? AND id <> ? LIMIT 1", guid, id));
  return !others.empty();
}

Result<void> UpdateHeartbeat(Write& write, const NodeHeartbeat& heartbeat) {
  // The GUID stored before is read only after this, so saving a heartbeat must leave the guid
  // column alone.
  TRY(db::Save(write, heartbeat));
  if (heartbeat.Guid.empty()) return {};
  // A first GUID is just stored. If "A" is stored and "B" reported, forgetPanel gets "A", since
  // the origins of the inbounds are filed under the old one. A node that is gone gives no row, and
  // the update below then changes nothing.
  for (const std::string& known :
       TRY(write.Query<std::string>("SELECT guid FROM nodes WHERE id = ?", heartbeat.Id)))
    if (!known.empty() && known != heartbeat.Guid) TRY(forgetPanel(write, heartbeat.Id, known));
  return write.Execute("UPDATE nodes SET guid = ? WHERE id = ?", heartbeat.Guid, heartbeat.Id);
}

Result<void> SetDownNotified(Write& write, std::int64_t nodeId, bool notified) {
  return write.Execute("UPDATE nodes SET down_notified = ? WHERE id = ?", notified, nodeId);
}

Result<void> PushAllAnew(Write& write, std::int64_t nodeId) {
  // Fails for an unknown node before anything is written.
  const Node node = TRY(GetNode(write, nodeId));
  // Its inbounds are still known by their tags, but what they hold can't be compared with anything.
  TRY(write.Execute("UPDATE node_seen_inbounds SET settings = '', form = '', id_there = 0 WHERE node_id = ?",
                    nodeId));
  return addInboundsAnew(write, nodeId, node.Guid);
}

Result<bool> NoteNodeData(Write& write, std::int64_t nodeId, const std::string& dataId) {
  const Node node = TRY(GetNode(write, nodeId));
  // The same id changes nothing. A first id is stored, but there is no earlier one to differ from,
  // so the answer is still false. Only a change from one id to another, such as "A" to "B", goes
  // on to the push.
  if (node.DataId == dataId) return false;
  TRY(write.Execute("UPDATE nodes SET data_id = ? WHERE id = ?", dataId, nodeId));
  if (node.DataId.empty()) return false;
  TRY(PushAllAnew(write, nodeId));
  // It may give the ids of today's clients to others.
  TRY(write.Execute("UPDATE node_client_traffics SET row_id = NULL, may_lack_reset = ? WHERE node_id = ?",
                    true, nodeId));
  return true;
}

Result<void> NoteCalendar(Write& write, std::int64_t nodeId, bool isOther) {
  return write.Execute("UPDATE nodes SET has_other_calendar = ? WHERE id = ?", isOther, nodeId);
}

Result<void> ForgetWhatIsPending(Write& write, std::int64_t nodeId, UnixMs until) {
  // A change made after `until` is news to the node, so its flag stays set.
  TRY(write.Execute("UPDATE nodes SET config_dirty = ? WHERE id = ? AND config_dirty_at <= ?", false, nodeId,
                    until));
  // This table counts in nanoseconds, unlike the two others here, which are compared with
  // milliseconds: 1,700,000,000,000 becomes 1,700,000,000,000,000,000, which still fits into 64
  // bits.
  TRY(write.Execute("DELETE FROM node_pending_resets WHERE node_id = ? AND queued_at <= ?", nodeId,
                    until * 1'000'000));
  return write.Execute(
      "DELETE FROM node_pending_inbound_resets WHERE queued_at <= ? AND "
      "inbound_id IN (SELECT id FROM inbounds WHERE node_id = ?)",
      until, nodeId);
}

Result<void> DeleteNode(Write& write, std::int64_t id) {
  // COUNT always returns one row, so front() is valid. The check comes before the first deletion,
  // so a refusal leaves everything in place.
  const auto inbounds = TRY(write.Query<std::int64_t>("SELECT COUNT(*) FROM inbounds WHERE node_id = ?", id));
  if (inbounds.front() > 0)
    return Fail("cannot delete node: {} inbound(s) still attached to it; detach or delete them first\n",
                inbounds.front());
  TRY(write.Execute("DELETE FROM node_client_traffics WHERE node_id = ?", id));
  TRY(write.Execute("DELETE FROM node_pending_resets WHERE node_id = ?", id));
  TRY(write.Execute("DELETE FROM node_seen_inbounds WHERE node_id = ?", id));
  TRY(write.Execute("DELETE FROM node_sync_marks WHERE node_id = ?", id));
  // Addresses may be filed under the key or the GUID. The GUID is looked up in the node's own row,
  // so that row must be deleted last.
  TRY(
      write.Execute("DELETE FROM node_client_ips WHERE node_guid = ? OR node_guid IN "
                    "(SELECT guid FROM nodes WHERE id = ? AND guid <> '')",
                    NodeKey(id), id));
  return write.Execute("DELETE FROM nodes WHERE id = ?", id);
}

}  // namespace store
