#include "host/upkeep/import.h"

#include <filesystem>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/threads/errand.h"
#include "db/postgres_sessions.h"
#include "db/postgres_tools.h"
#include "db/sqlite_files.h"
#include "store/panel/host_bound.h"
#include "store/panel/rekey.h"
#include "store/panel/restore_note.h"
#include "store/schema/copies.h"
#include "store/schema/init.h"
#include "store/schema/tables.h"

namespace host {
namespace {

constexpr const char* uploadPrefix = ".tolvi-import-";
constexpr const char* stagedSuffix = ".temp";
constexpr const char* fallbackSuffix = ".backup";

void removeOrWarn(const std::string& database, const char* what) {
  logger::WarnIfFailed(db::RemoveSQLite(database), "Warning: failed to remove {} file", what);
}

// The fallback is a second name of the old file, so that there is a database at `live` at every moment.
Result<void> moveInPlace(const std::string& staged, const std::string& live, const std::string& fallback) {
  TRY(Wrap(db::RemoveSQLite(fallback), "Error removing existing fallback db file"));
  if (const auto kept = db::LinkSQLite(live, fallback); !kept) {
    removeOrWarn(fallback, "fallback");
    return Wrap(kept.error(), "Error backing up current db file");
  }
  const auto moved = db::MoveSQLite(staged, live);
  if (moved) return {};
  TRY(Wrap(db::MoveSQLite(fallback, live), "Error moving db file and restoring fallback"));
  removeOrWarn(fallback, "fallback");  // a rename between two names of one file leaves both
  return Wrap(moved.error(), "Error moving db file");
}

Result<void> openOrFallBack(db::Database& database, const std::string& fallback) {
  const auto opened = store::InitDB(database);
  if (opened) return {};
  logger::WarnIfFailed(database.Close(), "Failed to close the imported DB before restoring fallback");
  TRY(Wrap(db::MoveSQLite(fallback, database.Path()), "Error migrating db and restoring fallback"));
  return Wrap(opened.error(), "Error migrating db");
}

// The server may have restarted since pg_restore's commit. If it stays away, the panel's next start finishes
// the restore.
Result<bool> finishRestore(const db::Source& server) {
  TRY(store::AwaitServer(server));
  db::Database database(server);
  return store::FinishRestore(database);
}

void warnOfUnreadableSecrets(db::Handle& imported, const Codec& codec) {
  const auto names = store::UnreadableSecrets(imported, codec);
  if (names && !names->empty())
    logger::Warning(
        "Import: these secrets are encrypted with a key that this panel lacks; add the key or enter them "
        "again: {}",
        Join(*names, ", "));
}

}  // namespace

// What is carried over from the old database.
struct Import::Kept {
  std::optional<store::HostBoundSettings> Settings;
  std::vector<User> Users;
};

Result<Upload> Import::NewUpload() const {
  // Not in the system's temporary folder, where nobody would remove it if the panel is killed.
  const std::string parent = sources_.Environment.GetDBFolderPath();
  TRY(MakeFolder(parent));  // may be missing on PostgreSQL
  auto folder = TRY(Wrap(PrivateFolder::CreateIn(parent, uploadPrefix), "Error creating temporary folder"));
  std::string path = folder.Path() + "/upload";
  // Preparing the upload takes as much again. Where the free space is unknown, it is the largest number.
  std::error_code unknown;
  const std::size_t room = std::filesystem::space(folder.Path(), unknown).available / 2;
  return Upload{.Folder = std::move(folder), .Path = std::move(path), .Room = room};
}

Result<void> Import::ImportDB(const Upload& upload, HostSettings hostSettings) {
  const ImportKind kind = TRY(SniffUploadKind(upload.Path));
  const LockGuard turn(sources_.Core.Turn);
  TRY(Errand::Check());  // another import may have replaced the caller's user
  if (sources_.Database.IsPostgres()) {
    if (kind == ImportKind::Unrecognized)
      return Fail(
          "Invalid file: expected a PostgreSQL custom-format dump (.dump) from this panel's Back Up, a "
          "SQLite database (.db), or a SQLite migration dump");
    if (kind == ImportKind::PgDump) return restorePostgresDump(upload, capture(hostSettings));
    return migrateSQLiteIntoPostgres(upload, kind, capture(hostSettings));
  }
  if (kind == ImportKind::Unrecognized)
    return Fail(
        "Invalid file: expected a SQLite database (.db) from Back Up or a SQLite migration dump (.dump)");
  if (kind == ImportKind::PgDump)
    return Fail("This file is a PostgreSQL backup; it can only be restored on a panel running PostgreSQL");
  return importSQLite(upload, kind, capture(hostSettings));
}

Result<void> Import::FinishInterrupted() const {
  if (!sources_.Database.IsPostgres() || !TRY(store::FinishRestore(sources_.Database))) return {};
  logger::Warning("Import: completing a restore that was interrupted");
  TRY(sources_.Database.Replace(
      {.Replace = [this] { return adopt(sources_.Database, {}); }, .Forget = hooks_.DatabaseReplaced}));
  if (!sources_.Core.Running()) return {};
  logger::WarnIfFailed(restartCore(), "Import: the core doesn't start with the restored database");
  return {};
}

void Import::RemoveLeftovers() const {
  PrivateFolder::RemoveAllIn(sources_.Environment.GetDBFolderPath(), uploadPrefix);
  if (sources_.Database.IsPostgres()) return;
  removeOrWarn(sources_.Database.Path() + stagedSuffix, "temp");
  // It stays, as the operator may still want it: its successor's core may not have started.
  const std::string fallback = sources_.Database.Path() + fallbackSuffix;
  if (Exists(fallback))
    logger::Warning("Import: the previous database is still at {}; delete it if you don't need it", fallback);
}

// SQLite ----------------------------------------------------------------------------------------------------

Result<void> Import::importSQLite(const Upload& upload, ImportKind kind, const Kept& kept) {
  const std::string staged = sources_.Database.Path() + stagedSuffix;
  const std::string fallback = sources_.Database.Path() + fallbackSuffix;
  TRY(Wrap(db::RemoveSQLite(staged), "Error removing existing temporary db file"));
  Result<void> swapped = stage(upload, kind, staged, kept);
  if (swapped)
    swapped = sources_.Database.Replace(
        {.Replace = [&] { return swapFiles(staged, fallback); }, .Forget = hooks_.DatabaseReplaced});
  removeOrWarn(staged, "temp");
  TRY(swapped);

  if (const auto started = restartCore(); !started)
    return FailAs(ImportStands,
                  "Imported DB but failed to start Xray: {}; the previous database was kept at {}",
                  started.error().Text, fallback);
  removeOrWarn(fallback, "fallback");
  return {};
}

Result<void> Import::swapFiles(const std::string& staged, const std::string& fallback) {
  db::Database& database = sources_.Database;
  // A damaged database may not close cleanly, and an import is how it is repaired.
  logger::WarnIfFailed(database.Close(), "Failed to close existing DB before replacement");
  Result<void> swapped = moveInPlace(staged, database.Path(), fallback);
  if (swapped) swapped = openOrFallBack(database, fallback);
  if (swapped) return {};
  logger::WarnIfFailed(store::InitDB(database), "Failed to reopen the database after import error");
  return swapped;
}

// PostgreSQL ------------------------------------------------------------------------------------------------

Result<void> Import::restorePostgresDump(const Upload& upload, const Kept& kept) {
  const std::string dsn = sources_.Environment.GetDBDSN();
  sources_.Database.CloseIdle();  // the server may allow no further connection
  if (TRY(db::IsPooled(dsn)))
    return Fail(
        "TOLVI_DB_DSN leads to a connection pooler, through which pg_restore would spoil the panel's "
        "sessions; let it lead to the PostgreSQL server itself while you restore this backup");
  const db::Source server = db::Postgres(dsn);
  const auto tables = TRY(db::InspectPostgresArchive(sources_.Database, upload.Path));
  TRY(Wrap(store::CheckPanelTables(tables), "This file cannot be imported"));
  return replacePostgres([&]() -> Result<void> {
    db::Database earlier(server);
    TRY(store::NoteRestore(earlier, tables, kept.Settings));
    const Result<void> restored = db::RestorePostgres(dsn, upload.Path);
    const Result<bool> finished = finishRestore(server);  // after a failure it only removes the note
    if (!finished.value_or(false)) TRY(restored);  // the program may have failed after its commit
    db::Database database(server);
    const Result<void> adopted = finished ? adopt(database, kept) : tl::unexpected(finished.error());
    logger::WarnIfFailed(adopted, "Import: the database is restored, but");
    return {};
  });
}

Result<void> Import::migrateSQLiteIntoPostgres(const Upload& upload, ImportKind kind, const Kept& kept) {
  const std::string staged = upload.Folder.Path() + "/restored.db";
  TRY(stage(upload, kind, staged, kept));
  return replacePostgres([&]() -> Result<void> {
    const auto copied = store::MigrateData(staged, sources_.Environment.GetDBDSN());
    if (copied) return {};
    return Fail(
        "Importing the SQLite data into PostgreSQL failed: {}; the import runs in a single transaction, so "
        "the database was left unchanged",
        copied.error().Text);
  });
}

// Calls `replace` while the database is closed. If it fails, it must have changed nothing.
Result<void> Import::replacePostgres(const std::function<Result<void>()>& replace) {
  Result<void> reopened;
  const auto replaceClosed = [&] {
    logger::WarnIfFailed(sources_.Database.Close(), "Failed to close existing DB before restore");
    const Result<void> replaced = replace();
    reopened = store::InitDB(sources_.Database);
    return replaced;
  };
  TRY(sources_.Database.Replace({.Replace = replaceClosed, .Forget = hooks_.DatabaseReplaced}));
  const auto started = restartCore();
  TRY(Wrap(reopened, "Restore finished but reopening the database failed"));
  if (!started) return FailAs(ImportStands, "Restored DB but failed to start Xray: {}", started.error().Text);
  return {};
}

// Both engines ----------------------------------------------------------------------------------------------

// A database that can't be read any more must not stand in the way of its replacement.
Import::Kept Import::capture(HostSettings hostSettings) const {
  Kept kept{.Users = store::CaptureUsers(sources_.Database).value_or(std::vector<User>())};
  if (hostSettings == HostSettings::Replace) return kept;
  auto settings = store::CaptureHostBoundSettings(sources_.Database);
  if (!logger::WarnIfFailed(
          settings, "Import: could not read this machine's settings, they will come from the uploaded file"))
    kept.Settings = *std::move(settings);
  return kept;
}

// Leaves a closed SQLite database at `staged` that needs no further change.
Result<void> Import::stage(const Upload& upload, ImportKind kind, const std::string& staged,
                           const Kept& kept) const {
  TRY(StageSQLiteUpload(upload.Path, kind, staged));
  db::Database imported(db::Sqlite(staged));
  Result<void> adopted = adopt(imported, kept);
  if (adopted) adopted = imported.Close();
  return Wrap(adopted, "Error migrating db");
}

Result<void> Import::adopt(db::Database& imported, const Kept& kept) const {
  TRY(store::InitDB(imported));
  TRY(imported.Transaction([&](db::Handle& transaction) -> Result<void> {
    if (kept.Settings) TRY(store::RestoreHostBoundSettings(transaction, *kept.Settings));
    return store::RestoreUsersIfNone(transaction, kept.Users);
  }));
  hooks_.Migrate(imported);
  store::UpdateStatistics(imported);
  warnOfUnreadableSecrets(imported, sources_.Codec);
  return {};
}

Result<void> Import::restartCore() const {
  InstalledCore& core = sources_.Core;
  // Without the stop, a configuration that is held back would leave the old clients served.
  if (const auto stopped = core.Running() ? core.Stop() : Result<void>(); !stopped)
    logger::Warning("Failed to stop Xray before DB {}: {}",
                    sources_.Database.IsPostgres() ? "restore" : "import", stopped.error().Text);
  return core.Exists() ? core.Restart() : Result<void>();
}

}  // namespace host
