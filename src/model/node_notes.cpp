/*
 * Maps the notes about nodes and masters to their tables, column by column.
 */
#include "model/node_notes.h"

std::span<const Field> SeenInbound::Fields() {
  static constexpr Field fields[] = {
      Column<&SeenInbound::Id>("id", "id"),
      Column<&SeenInbound::NodeId>("node_id", "nodeId"),
      Column<&SeenInbound::InboundId>("inbound_id", "inboundId"),
      Column<&SeenInbound::IdThere>("id_there", "idThere"),
      Column<&SeenInbound::Tag>("tag", "tag"),
      Column<&SeenInbound::TagHere>("tag_here", "tagHere"),
      Column<&SeenInbound::Settings>("settings", "settings"),
      Column<&SeenInbound::Form>("form", "form"),
  };
  return fields;
}

std::span<const Field> PendingInboundReset::Fields() {
  // The inbound is unique, so a reset that is queued again has to update its row, and queued_at
  // shows that it was.
  static constexpr Field fields[] = {
      Column<&PendingInboundReset::Id>("id", "id"),
      Column<&PendingInboundReset::InboundId>("inbound_id", "inboundId").Unique(),
      Column<&PendingInboundReset::QueuedAt>("queued_at", "queuedAt"),
  };
  return fields;
}

std::span<const Field> SyncMark::Fields() {
  // Neither the master nor the node is declared unique, as one master can have marks for several
  // nodes.
  static constexpr Field fields[] = {
      Column<&SyncMark::Id>("id", "id"),
      Column<&SyncMark::MasterGuid>("master_guid", "masterGuid"),
      Column<&SyncMark::NodeId>("node_id", "nodeId"),
      Column<&SyncMark::Marks>("marks", "marks"),
  };
  return fields;
}
