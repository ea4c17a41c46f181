#include "model/sync_mark.h"

std::span<const Field> SyncMark::Fields() {
  static constexpr Field fields[] = {
      Column<&SyncMark::Id>("id", "id"),
      Column<&SyncMark::MasterGuid>("master_guid", "masterGuid"),
      Column<&SyncMark::NodeId>("node_id", "nodeId"),
      Column<&SyncMark::Marks>("marks", "marks"),
  };
  return fields;
}
