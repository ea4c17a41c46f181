#include "store/nodes/seen.h"

#include "db/record.h"

namespace store {

Result<std::vector<SeenInbound>> SeenInbounds(db::Handle& handle, std::int64_t nodeId) {
  return db::Find<SeenInbound>(handle, "WHERE node_id = ?", nodeId);
}

Result<std::int64_t> IdOnNode(db::Handle& handle, std::int64_t inboundId) {
  const auto ids = TRY(
      handle.Query<std::int64_t>("SELECT id_there FROM node_seen_inbounds WHERE inbound_id = ?", inboundId));
  return ids.empty() ? 0 : ids.front();
}

Result<std::map<std::int64_t, std::string>> SeenTags(db::Handle& handle, std::int64_t nodeId) {
  return handle.QueryAs<std::map<std::int64_t, std::string>>(
      "SELECT id_there, tag FROM node_seen_inbounds WHERE node_id = ?", nodeId);
}

Result<std::unordered_set<std::int64_t>> SeenIdsOfStored(db::Handle& handle, std::int64_t nodeId) {
  return handle.QueryAs<std::unordered_set<std::int64_t>>(
      "SELECT id_there FROM node_seen_inbounds WHERE node_id = ? AND inbound_id IN (SELECT id FROM inbounds)",
      nodeId);
}

Result<void> SaveSeenInbounds(Write& write, const std::vector<SeenInbound>& inbounds) {
  for (const SeenInbound& inbound : inbounds) {
    TRY(write.Execute("DELETE FROM node_seen_inbounds WHERE node_id = ? AND (inbound_id = ? OR tag = ?)",
                      inbound.NodeId, inbound.InboundId, inbound.Tag));
    TRY(db::Insert(write, inbound));
  }
  return {};
}

Result<void> SetSeenIds(Write& write, std::int64_t nodeId, const std::vector<Inbound>& there) {
  for (const Inbound& inbound : there)
    TRY(write.Execute("UPDATE node_seen_inbounds SET id_there = ? WHERE node_id = ? AND tag = ?", inbound.Id,
                      nodeId, inbound.Tag));
  return {};
}

Result<void> SetSeenSettings(Write& write, std::int64_t nodeId, const std::string& tag,
                             const std::string& settings) {
  return write.Execute("UPDATE node_seen_inbounds SET settings = ? WHERE node_id = ? AND tag = ?", settings,
                       nodeId, tag);
}

Result<void> NoteAddedInbound(Write& write, const SeenInbound& inbound) {
  TRY(write.Execute("UPDATE inbounds SET origin_node_guid = '' WHERE id = ?", inbound.InboundId));
  return SaveSeenInbounds(write, {inbound});
}

Result<void> ForgetSeenInbound(Write& write, std::int64_t inboundId) {
  return write.Execute("DELETE FROM node_seen_inbounds WHERE inbound_id = ?", inboundId);
}

}  // namespace store
