#include "store/nodes/seen.h"

#include "db/record.h"

namespace store {

Result<std::vector<SeenInbound>> SeenInbounds(db::Handle& handle, std::int64_t nodeId) {
  return db::Find<SeenInbound>(handle, "WHERE node_id = ?", nodeId);
}

Result<bool> HasSeenInbound(db::Handle& handle, std::int64_t inboundId) {
  return !TRY(handle.Query<std::int64_t>("SELECT id FROM node_seen_inbounds WHERE inbound_id = ?", inboundId))
              .empty();
}

Result<void> SaveSeenInbounds(Write& write, const std::vector<SeenInbound>& inbounds) {
  for (const SeenInbound& inbound : inbounds) {
    TRY(write.Execute("DELETE FROM node_seen_inbounds WHERE node_id = ? AND (inbound_id = ? OR tag = ?)",
                      inbound.NodeId, inbound.InboundId, inbound.Tag));
    TRY(db::Insert(write, inbound));
  }
  return {};
}

Result<void> NoteAddedInbound(Write& write, const SeenInbound& inbound) {
  TRY(write.Execute("UPDATE inbounds SET origin_node_guid = '' WHERE id = ?", inbound.InboundId));
  return SaveSeenInbounds(write, {inbound});
}

Result<void> ForgetSeenInbound(Write& write, std::int64_t nodeId, const std::string& tag) {
  TRY(write.Execute("DELETE FROM node_seen_inbounds WHERE node_id = ? AND tag = ?", nodeId, tag));
  return {};
}

}  // namespace store
