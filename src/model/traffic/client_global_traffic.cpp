/*
 * Ties each member of the stored row to its column name and its JSON name, in one static table
 * that Fields() hands out as a span.
 */
#include "model/traffic/client_global_traffic.h"

std::span<const Field> ClientGlobalTraffic::Fields() {
  static constexpr Field fields[] = {
      Column<&ClientGlobalTraffic::Id>("id", "id"),
      Column<&ClientGlobalTraffic::MasterGuid>("master_guid", "masterGuid"),
      Column<&ClientGlobalTraffic::Email>("email", "email"),
      Column<&ClientGlobalTraffic::Up>("up", "up"),
      Column<&ClientGlobalTraffic::Down>("down", "down"),
      Column<&ClientGlobalTraffic::UpdatedAt>("updated_at", "updatedAt"),
  };
  return fields;
}
