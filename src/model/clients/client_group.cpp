/*
 * Ties the members of ClientGroup to columns and JSON keys in one static table; the name is marked
 * unique among the groups.
 */
#include "model/clients/client_group.h"

std::span<const Field> ClientGroup::Fields() {
  static constexpr Field fields[] = {
      Column<&ClientGroup::Id>("id", "id"),
      Column<&ClientGroup::Name>("name", "name").Unique(),
      Column<&ClientGroup::ResetUp>("reset_up", "resetUp"),
      Column<&ClientGroup::ResetDown>("reset_down", "resetDown"),
      Column<&ClientGroup::CreatedAt>("created_at", "createdAt"),
      Column<&ClientGroup::UpdatedAt>("updated_at", "updatedAt"),
  };
  return fields;
}
