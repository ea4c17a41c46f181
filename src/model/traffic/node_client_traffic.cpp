/*
 * Ties the counters last read from a node to columns and JSON names; the node's id and the email
 * are separate columns.
 */
#include "model/traffic/node_client_traffic.h"

std::span<const Field> NodeClientTraffic::Fields() {
  static constexpr Field fields[] = {
      Column<&NodeClientTraffic::Id>("id", "id"),
      Column<&NodeClientTraffic::NodeId>("node_id", "nodeId"),
      Column<&NodeClientTraffic::Email>("email", "email"),
      Column<&NodeClientTraffic::Up>("up", "up"),
      Column<&NodeClientTraffic::Down>("down", "down"),
  };
  return fields;
}
