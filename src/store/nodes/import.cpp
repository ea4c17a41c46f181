/*
 * Clears what is stored about the nodes' state after an import, and keeps a random id for this
 * panel's data. AdoptNodesAnew deletes that id, so the next DataId makes another.
 */
#include "store/nodes/import.h"

#include "base/random.h"
#include "db/record.h"
#include "model/panel/rows.h"

namespace store {

Result<void> AdoptNodesAnew(Write& write) {
  TRY(write.Execute("UPDATE nodes SET config_dirty = ?, data_id = ''", false));
  TRY(write.Execute("DELETE FROM node_seen_inbounds"));
  TRY(write.Execute("DELETE FROM settings WHERE key = 'dataId'"));
  return {};
}

Result<std::string> DataId(db::Database& database, Writer& writer) {
  const auto find = [](db::Handle& handle) {
    return handle.Query<std::string>("SELECT value FROM settings WHERE key = 'dataId'");
  };
  if (const auto stored = TRY(find(database)); !stored.empty()) return stored.front();
  return writer.Run([&](Write& write) -> Result<std::string> {
    // Looks again in the writer's turn, because another caller may have stored an id since the
    // first look.
    if (const auto stored = TRY(find(write)); !stored.empty()) return stored.front();
    const std::string fresh = NewUuid();
    TRY(db::Insert(write, Setting{.Key = "dataId", .Value = fresh}));
    return fresh;
  });
}

}  // namespace store
