#include "model/seen_inbound.h"

std::span<const Field> SeenInbound::Fields() {
  static constexpr Field fields[] = {
      Column<&SeenInbound::Id>("id", "id"),
      Column<&SeenInbound::NodeId>("node_id", "nodeId"),
      Column<&SeenInbound::Tag>("tag", "tag"),
      Column<&SeenInbound::InboundId>("inbound_id", "inboundId"),
      Column<&SeenInbound::Settings>("settings", "settings"),
  };
  return fields;
}
