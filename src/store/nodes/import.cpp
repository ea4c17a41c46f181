#include "store/nodes/import.h"

namespace store {

Result<void> AdoptNodesAnew(Write& write) {
  TRY(write.Execute("UPDATE nodes SET config_dirty = ?", false));
  TRY(write.Execute("DELETE FROM node_seen_inbounds"));
  return {};
}

}  // namespace store
