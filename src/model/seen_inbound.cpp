#include "model/seen_inbound.h"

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
