/*
 * Keeps a random id in the settings table and hands it out. On PostgreSQL each read appends the
 * number of the table itself. Renewing deletes the row, so that the next DataId stores another id.
 */
#include "store/nodes/data_id.h"

#include "base/random.h"
#include "db/record.h"
#include "db/schema.h"
#include "model/panel/rows.h"
#include "store/nodes/sync_marks.h"

namespace store {

Result<std::string> DataId(db::Database& database, Writer& writer) {
  // pg_restore makes the table anew, with another number. So a restore by hand counts as other data, too.
  const auto find = [](db::Handle& handle) {
    return handle.Query<std::string>(
        fmt::format("SELECT value{} FROM settings WHERE key = 'dataId'",
                    handle.IsPostgres() ? " || '-' || 'settings'::regclass::oid" : ""));
  };
  if (const auto stored = TRY(find(database)); !stored.empty()) return stored.front();
  return writer.Run([&](Write& write) -> Result<std::string> {
    // Another caller may have stored an id since the look outside the write, and that one must
    // stay.
    if (const auto stored = TRY(find(write)); !stored.empty()) return stored.front();
    TRY(db::Insert(write, Setting{.Key = "dataId", .Value = NewUuid()}));
    // Reads the row back instead of returning the new UUID, so that the first answer has the same
    // suffix as later ones.
    return TRY(find(write)).front();
  });
}

Result<void> RenewDataId(db::Handle& handle) {
  if (TRY(db::HasTable(handle, "settings"))) TRY(handle.Execute("DELETE FROM settings WHERE key = 'dataId'"));
  if (!TRY(db::HasTable(handle, "node_sync_marks"))) return {};
  TRY(handle.Execute("DELETE FROM node_sync_marks WHERE node_id = 0"));  // those of this panel's masters
  return OutdateMarks(handle);
}

Result<void> FollowNodesAfterImport(Write& write) {
  TRY(write.Execute("UPDATE nodes SET config_dirty = ?, data_id = ''", false));
  return RenewDataId(write);
}

}  // namespace store
