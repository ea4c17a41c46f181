/*
 * Maps a balancer to its database columns and JSON keys. The list of inbounds and the map of
 * weights take one column each, beside the plain values.
 */
#include "model/inbounds/sub_balancer.h"

std::span<const Field> SubBalancer::Fields() {
  // Static, because the caller gets a span that refers to it.
  static constexpr Field fields[] = {
      Column<&SubBalancer::Id>("id", "id"),
      Column<&SubBalancer::Remark>("remark", "remark"),
      Column<&SubBalancer::Strategy>("strategy", "strategy"),
      Column<&SubBalancer::InboundIds>("inbound_ids", "inboundIds"),
      Column<&SubBalancer::MemberWeights>("member_weights", "memberWeights").OmitEmpty(),
      Column<&SubBalancer::SortOrder>("sort_order", "sortOrder"),
      Column<&SubBalancer::Enabled>("enabled", "enabled"),
      Column<&SubBalancer::CreatedAt>("created_at", "createdAt"),
      Column<&SubBalancer::UpdatedAt>("updated_at", "updatedAt"),
  };
  return fields;
}
