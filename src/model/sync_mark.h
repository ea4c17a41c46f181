// The marks that a master leaves on its nodes; see store/nodes/sync_marks.h.
#pragma once

#include "base/json/fields.h"

struct SyncMark {
  std::int64_t Id = 0;
  std::string MasterGuid;
  std::int64_t NodeId = 0;  // on the master; 0 if this panel is the node
  std::string Marks;  // separated by blanks

  static constexpr const char* Table = "node_sync_marks";
  static std::span<const Field> Fields();
};
