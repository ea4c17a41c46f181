#include "store/clients/deletion.h"

#include "base/logger.h"
#include "db/record.h"
#include "store/directory/rows.h"

namespace store {
namespace {

constexpr UnixMs ripeAfter = 15 * 60'000;
constexpr int most = 400;  // in one write, so that others get their turn

// Asked inside the write that deletes them: one may have been attached again.
Result<std::vector<ClientRecord>> ripe(db::Handle& handle, UnixMs now) {
  return db::Find<ClientRecord>(
      handle,
      "WHERE sync_orphaned_at > 0 AND sync_orphaned_at <= ? AND NOT EXISTS "
      "(SELECT 1 FROM client_inbounds WHERE client_id = clients.id) ORDER BY id LIMIT ?",
      now - ripeAfter, most);
}

}  // namespace

Result<void> MarkSyncOrphan(Write& write, const std::string& email) {
  if (email.empty()) return {};
  TRY(write.Execute(
      "UPDATE clients SET sync_orphaned_at = ?, updated_at = ? WHERE email = ? AND sync_orphaned_at = 0",
      write.Now, write.Now, email));
  return {};
}

Result<void> ClearSyncOrphanMarks(Write& write) {
  TRY(
      write.Execute("UPDATE clients SET sync_orphaned_at = 0, updated_at = ? WHERE sync_orphaned_at > 0 AND "
                    "EXISTS (SELECT 1 FROM client_inbounds WHERE client_id = clients.id)",
                    write.Now));
  return {};
}

Result<std::int64_t> ReapSyncOrphans(db::Database& database, Writer& writer, UnixMs now) {
  std::int64_t reaped = 0;
  while (!TRY(ripe(database, now)).empty()) {
    const auto count = TRY(writer.Run([&](Write& write) -> Result<std::size_t> {
      const auto orphans = TRY(ripe(write, now));
      TRY(DeleteClientRecords(write, orphans, TrafficData::Deleted));
      return orphans.size();
    }));
    reaped += static_cast<std::int64_t>(count);
    if (count) logger::Info("reaped {} client(s) confirmed removed on their node", count);
  }
  return reaped;
}

}  // namespace store
