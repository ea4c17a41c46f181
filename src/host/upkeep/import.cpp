/*
 * Replaces the panel's database with an uploaded one. ImportDB tells the kind of the file, takes
 * the core's turn and captures what must survive from the old database. Both engines then share
 * stage, which turns the upload into a closed SQLite file and adopts the kept values into it,
 * while the live database stays as it is. Only the next step differs: SQLite swaps files and can
 * go back to a fallback, PostgreSQL has the data copied in. restartCore ends both, and calls
 * ServeAgain whether or not the core starts.
 */
#include "host/upkeep/import.h"

#include <filesystem>

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "base/threads/errand.h"
#include "db/sqlite_files.h"
#include "store/panel/host_bound.h"
#include "store/panel/lead.h"
#include "store/panel/rekey.h"
#include "store/panel/setting_keys.h"
#include "store/schema/copies.h"
#include "store/schema/init.h"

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
  // If this fails too, its error is returned before the fallback is removed, so the old data keeps
  // that name.
  TRY(Wrap(db::MoveSQLite(fallback, live), "Error moving db file and restoring fallback"));
  removeOrWarn(fallback, "fallback");  // a rename between two names of one file leaves both
  return Wrap(moved.error(), "Error moving db file");
}

Result<void> openOrFallBack(db::Database& database, const std::string& fallback) {
  const auto opened = store::InitDB(database);
  if (opened) return {};
  // The imported file is closed before the old one is moved over it. After a failure the database
  // is left closed, and swapFiles opens it again.
  logger::WarnIfFailed(database.Close(), "Failed to close the imported DB before restoring fallback");
  TRY(Wrap(db::MoveSQLite(fallback, database.Path()), "Error migrating db and restoring fallback"));
  return Wrap(opened.error(), "Error migrating db");
}

void warnOfUnreadableSecrets(db::Handle& imported, const Codec& codec) {
  const auto names = store::UnreadableSecrets(imported, codec);
  if (names && !names->empty())
    logger::Warning(
        "Import: these secrets are encrypted with a key that this panel lacks; add the key or enter them "
        "again: {}",
        Join(*names, ", "));
}

// A missing row gives "", which beginLead never takes for a match.
Result<std::string> guidIn(db::Handle& handle) {
  auto stored = TRY(store::ReadSettingRows(handle, {store::PanelGuidKey}));
  return stored[store::PanelGuidKey];
}

}  // namespace

// What is carried over from the old database.
struct Import::Kept {
  // Empty if the uploaded settings are to count, or if the old ones couldn't be read; adopt then
  // leaves the uploaded ones as they are.
  std::optional<store::HostBoundSettings> Settings;
  std::vector<User> Users;
  host::Purpose Purpose = host::Purpose::TakeOver;
  store::Standing Standing;
  std::string Guid;
};

Result<Upload> Import::NewUpload() const {
  // Not in the system's temporary folder, where nobody would remove it if the panel is killed.
  const std::string parent = sources_.Environment.GetDBFolderPath();
  TRY(MakeFolder(parent));  // may be missing on PostgreSQL
  auto folder = TRY(Wrap(PrivateFolder::CreateIn(parent, uploadPrefix), "Error creating temporary folder"));
  // Built before the folder is moved into the result.
  std::string path = folder.Path() + "/upload";
  // Preparing the upload takes as much again. Where the free space is unknown, it is the largest number.
  std::error_code unknown;
  // With 10 GiB free, Room is 5 GiB.
  const std::size_t room = std::filesystem::space(folder.Path(), unknown).available / 2;
  return Upload{.Folder = std::move(folder), .Path = std::move(path), .Room = room};
}

Result<void> Import::ImportDB(const Upload& upload, HostSettings hostSettings, Purpose purpose) {
  const ImportKind kind = TRY(SniffUploadKind(upload.Path));
  // Held to the end, restart included. GoOnAlone takes the same turn, so the two can't overlap.
  const LockGuard turn(sources_.Core.Turn);
  TRY(Errand::Check());  // another import may have replaced the caller's user
  if (sources_.Database.IsPostgres()) {
    if (kind == ImportKind::Unrecognized)
      return Fail(
          "Invalid file: expected a PostgreSQL custom-format dump (.dump) from this panel's Back Up, a "
          "SQLite database (.db), or a SQLite migration dump");
    return importIntoPostgres(upload, kind, capture(hostSettings, purpose));
  }
  if (kind == ImportKind::Unrecognized)
    return Fail(
        "Invalid file: expected a SQLite database (.db) from Back Up or a SQLite migration dump (.dump)");
  if (kind == ImportKind::PgDump)
    return Fail("This file is a PostgreSQL backup; it can only be restored on a panel running PostgreSQL");
  // capture reads the old database before importSQLite runs, since that one closes and replaces
  // it.
  return importSQLite(upload, kind, capture(hostSettings, purpose));
}

void Import::RemoveLeftovers() const {
  // On PostgreSQL the staged file lies in the upload's folder, so this removes it too.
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
  // A failure to stage skips the swap, so the live file hasn't been touched and only the staged
  // one is removed.
  Result<void> swapped = stage(upload, kind, staged, kept);
  if (swapped)
    swapped = sources_.Database.Replace(
        {.Replace = [&] { return swapFiles(staged, fallback); }, .Forget = hooks_.DatabaseReplaced});
  removeOrWarn(staged, "temp");
  TRY(swapped);

  // From here the new data stays even if the core doesn't start. ImportStands tells that apart
  // from a failed import, and the fallback is kept; it goes only after a start, or if no core is
  // installed.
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
  // Either helper tries to put the old file back when it fails, so the InitDB below normally
  // reopens the old database. A failure of that is only logged, and the caller gets the first
  // error.
  Result<void> swapped = moveInPlace(staged, database.Path(), fallback);
  if (swapped) swapped = openOrFallBack(database, fallback);
  if (swapped) return {};
  logger::WarnIfFailed(store::InitDB(database), "Failed to reopen the database after import error");
  return swapped;
}

// PostgreSQL ------------------------------------------------------------------------------------------------

Result<void> Import::importIntoPostgres(const Upload& upload, ImportKind kind, const Kept& kept) {
  const std::string staged = upload.Folder.Path() + "/restored.db";
  TRY(stage(upload, kind, staged, kept));
  // Set inside copy but checked only after restartCore, so that the core is restarted and
  // ServeAgain called even if the reopening failed.
  Result<void> reopened;
  const auto copy = [&]() -> Result<void> {
    logger::WarnIfFailed(sources_.Database.Close(), "Failed to close existing DB before restore");
    const Result<void> copied = store::MigrateData(staged, sources_.Environment.GetDBDSN());
    // Reopens whether or not the copy succeeded, as the database was closed for it.
    reopened = store::InitDB(sources_.Database);
    if (copied) return {};
    return Fail(
        "Importing the data into PostgreSQL failed: {}; the import runs in a single transaction, so the "
        "database was left unchanged",
        copied.error().Text);
  };
  TRY(sources_.Database.Replace({.Replace = copy, .Forget = hooks_.DatabaseReplaced}));
  const auto started = restartCore();
  TRY(Wrap(reopened, "Restore finished but reopening the database failed"));
  if (!started) return FailAs(ImportStands, "Restored DB but failed to start Xray: {}", started.error().Text);
  return {};
}

// Both engines ----------------------------------------------------------------------------------------------

// A database that can't be read any more must not stand in the way of its replacement.
Import::Kept Import::capture(HostSettings hostSettings, Purpose purpose) const {
  // Whatever can't be read becomes empty. Without a Guid the upload isn't recognised as this
  // panel's own backup, so outside a trial beginLead has it wait.
  Kept kept{.Users = store::CaptureUsers(sources_.Database).value_or(std::vector<User>()),
            .Purpose = purpose,
            .Standing = store::GetStanding(sources_.Database).value_or(store::Standing()),
            .Guid = guidIn(sources_.Database).value_or("")};
  if (hostSettings == HostSettings::Replace) return kept;
  auto settings = store::CaptureHostBoundSettings(sources_.Database);
  if (!logger::WarnIfFailed(
          settings, "Import: could not read this machine's settings, they will come from the uploaded file"))
    kept.Settings = *std::move(settings);
  return kept;
}

Result<void> Import::stageArchive(const Upload& upload, const std::string& staged) const {
  // Asks the live database, which is still open because stage comes before Replace.
  const std::string schema = TRY(sources_.Database.Query<std::string>("SELECT current_schema()")).at(0);
  return Wrap(store::ConvertPostgresArchive(upload.Path, schema, staged), "This file cannot be imported");
}

// Leaves a closed SQLite database at `staged` that needs no further change.
Result<void> Import::stage(const Upload& upload, ImportKind kind, const std::string& staged,
                           const Kept& kept) const {
  if (kind == ImportKind::PgDump) TRY(stageArchive(upload, staged));
  else TRY(StageSQLiteUpload(upload.Path, kind, staged));
  db::Database imported(db::Sqlite(staged));
  Result<void> adopted = adopt(imported, kept);
  // The close is checked, as the file is moved or read by its name next and must be complete by
  // then.
  if (adopted) adopted = imported.Close();
  return Wrap(adopted, "Error migrating db");
}

Result<void> Import::adopt(db::Database& imported, const Kept& kept) const {
  TRY(store::InitDB(imported));
  // One transaction, so a failure leaves none of the three steps behind. beginLead goes first and
  // so compares the guid before a kept setting is written over an uploaded one.
  TRY(imported.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(beginLead(transaction, kept));
    if (kept.Settings) TRY(store::RestoreHostBoundSettings(transaction, *kept.Settings));
    return store::RestoreUsersIfNone(transaction, kept.Users);
  }));
  hooks_.Migrate(imported);
  warnOfUnreadableSecrets(imported, sources_.Codec);
  return {};
}

// A panel that restores its own backup goes on leading.
Result<void> Import::beginLead(db::Handle& imported, const Kept& kept) {
  // A trial rests even if the upload is this panel's own backup, so this comes first.
  if (kept.Purpose == Purpose::Trial) return store::SetLead(imported, store::Lead::Rests);
  // With a kept guid "a", an upload with "a" gets the old standing back if this panel led; an
  // upload with "b" waits. The test for an empty guid keeps two missing ones from counting as
  // equal.
  const bool isOwn = !kept.Guid.empty() && TRY(guidIn(imported)) == kept.Guid;
  if (isOwn && store::Leads(kept.Standing.Lead)) return store::SetStanding(imported, kept.Standing);
  return store::SetLead(imported, store::Lead::Waits);
}

Result<void> Import::restartCore() const {
  // The caller must hold core.Turn, as ImportDB and GoOnAlone do.
  InstalledCore& core = sources_.Core;
  // Without the stop, a configuration that is held back would leave the old clients served.
  if (const auto stopped = core.Running() ? core.Stop() : Result<void>(); !stopped)
    logger::Warning("Failed to stop Xray before DB {}: {}",
                    sources_.Database.IsPostgres() ? "restore" : "import", stopped.error().Text);
  // A missing core counts as started, so an import succeeds without one.
  Result<void> started = core.Exists() ? core.Restart() : Result<void>();
  hooks_.ServeAgain();
  return started;
}

}  // namespace host
