// What is left to do once pg_restore has committed. That program has a transaction of its own, so the rest is
// noted beforehand in a table that it leaves alone, and is done even if the panel is killed in between.
//
//   TRY(store::NoteRestore(database, archiveTables, keptSettings));
//   const auto restored = db::RestorePostgres(dsn, archive);
//   TRY(store::FinishRestore(database));
//
// For PostgreSQL only, while nobody else uses the database.
#pragma once

#include <set>

#include "db/database.h"
#include "store/panel/host_bound.h"

namespace store {

// Without `kept`, all settings will be those of the archive.
Result<void> NoteRestore(db::Database& database, const std::set<std::string>& archiveTables,
                         const std::optional<HostBoundSettings>& kept);

// Removes the note, if there is one. If the restore has taken place, the same transaction puts the kept
// settings back and empties the tables that the archive lacked, and the result is true.
Result<bool> FinishRestore(db::Database& database);

}  // namespace store
