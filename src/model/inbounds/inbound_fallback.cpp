/*
 * Maps each member of a fallback to a database column in snake case and a JSON key in camel case,
 * in a single constant table.
 */
#include "model/inbounds/inbound_fallback.h"

std::span<const Field> InboundFallback::Fields() {
  // Static, so the returned span stays valid.
  static constexpr Field fields[] = {
      Column<&InboundFallback::Id>("id", "id"),
      Column<&InboundFallback::MasterId>("master_id", "masterId").Indexes(),
      Column<&InboundFallback::ChildId>("child_id", "childId").Indexes(),
      Column<&InboundFallback::Name>("name", "name"),
      Column<&InboundFallback::Alpn>("alpn", "alpn"),
      Column<&InboundFallback::Path>("path", "path"),
      Column<&InboundFallback::Dest>("dest", "dest"),
      Column<&InboundFallback::Xver>("xver", "xver"),
      Column<&InboundFallback::SortOrder>("sort_order", "sortOrder"),
  };
  return fields;
}
