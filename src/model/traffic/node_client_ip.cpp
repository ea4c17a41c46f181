/*
 * Ties the row's members to columns and JSON names; the list of addresses goes in as raw JSON.
 */
#include "model/traffic/node_client_ip.h"

std::span<const Field> NodeClientIp::Fields() {
  static constexpr Field fields[] = {
      Column<&NodeClientIp::Id>("id", "id"),
      Column<&NodeClientIp::NodeGuid>("node_guid", "nodeGuid"),
      Column<&NodeClientIp::Email>("email", "email"),
      Column<&NodeClientIp::Ips>("ips", "ips"),
  };
  return fields;
}
