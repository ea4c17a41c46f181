/*
 * Implements the commands that bring the database into today's form, re-encrypt its secrets, and
 * dump, restore or copy it between SQLite and PostgreSQL. migrateDb checks the flags and passes on
 * to one of four operations. Dumps and copies into PostgreSQL read from a temporary backup, and
 * new SQLite databases are built by makeDatabase under an unfinished name. Both copy directions
 * also claim the source where a panel may be using it, and hold that claim until they return.
 */
#include <filesystem>

#include "app/commands.h"
#include "app/maintenance.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "db/claim.h"
#include "db/postgres_sessions.h"
#include "db/sqlite_files.h"
#include "host/upkeep/import.h"
#include "store/nodes/data_id.h"
#include "store/panel/lead.h"
#include "store/panel/rekey.h"
#include "store/schema/copies.h"

namespace app {
namespace {

Result<void> migrate(Environment& environment, const Flags&) {
  const auto storage = TRY(OpenStorage(environment));
  fmt::print("Start migrating database...\n");
  TRY(MigrateDB(*storage));
  fmt::print("Migration done!\n");
  return {};
}

Result<void> encryptTokens(Environment& environment, const Flags&) {
  const auto storage = TRY(OpenStorage(environment));
  const auto rekeyed =
      TRY(Wrap(store::MigrateNodeTokensToActiveKey(storage->Database, storage->Writer, storage->Codec),
               "token migration failed"));
  fmt::print("node-token migration complete: {} re-encrypted, {} already current/skipped\n", rekeyed.Changed,
             rekeyed.Skipped);
  return {};
}

constexpr Flag migrateDbFlags[] = {
    {"dump", "FILE", "write the database as SQLite's SQL text into a new file"},
    {"restore", "FILE", "make a new SQLite database of such a text or of a backup (.db), at -dst"},
    {"trial", nullptr,
     "with -restore: the copy leads no nodes and runs no bots until its overview is told otherwise"},
    {"copy", nullptr,
     "replace the PostgreSQL database of -dsn with the SQLite database; stop the panel before"},
    {"copyBack", nullptr,
     "make a new SQLite database of the PostgreSQL database of -dsn, at -dst; stop the panel before"},
    {"src", "PATH", "the SQLite database that -dump and -copy read, in place of the panel's own"},
    {"dst", "PATH", "where -restore and -copyBack put the new database"},
    {"dsn", "DSN", "the PostgreSQL database; TOLVI_DB_DSN keeps its password off the command line"},
};

Result<void> checkMigration(const Flags& flags) {
  const bool copy = flags.IsOn("copy"), copyBack = flags.IsOn("copyBack");
  // The four booleans are added up: "-dump f -copy" gives 2 and no choice gives 0, and both are
  // refused. "-copy=false" adds nothing, since IsOn looks at the value.
  if (flags.Has("dump") + flags.Has("restore") + copy + copyBack != 1)
    return FailAs(UsageError, "exactly one of -dump, -restore, -copy and -copyBack is needed");
  // Comparing the two sides catches both mistakes: -restore without -dst is true != false, and
  // -copy with -dst is false != true.
  if ((flags.Has("restore") || copyBack) != flags.Has("dst"))
    return FailAs(UsageError, "-dst belongs to -restore and -copyBack, and they need it");
  if (flags.IsOn("trial") && !flags.Has("restore")) return FailAs(UsageError, "-trial belongs to -restore");
  // -dst is tied to -restore and -copyBack by now, so refusing it beside -src leaves -src to the
  // other two.
  if (flags.Has("src") && flags.Has("dst")) return FailAs(UsageError, "-src belongs to -dump and -copy");
  if (flags.Has("dsn") && !copy && !copyBack)
    return FailAs(UsageError, "-dsn belongs to -copy and -copyBack");
  // A script's "-dst=$FILE" with FILE unset gives an empty value, which Has alone would accept.
  for (const char* flag : {"dump", "restore", "src", "dst", "dsn"})
    if (flags.Has(flag) && flags.Text(flag).empty()) return FailAs(UsageError, "-{} is empty", flag);
  return {};
}

// Takes a consistent copy, because a running panel may be writing to the database.
Result<void> backUp(const std::string& path, const std::string& destination) {
  if (!Exists(path)) return Fail("no database at {}", path);
  db::Database database(db::ForeignSqlite(path));
  return Wrap(db::BackupSQLite(database, destination), "{}", path);
}

// Makes a new database with `fill`. It gets its name last, so that a killed command leaves none that looks
// complete.
Result<void> makeDatabase(const std::string& destination,
                          const std::function<Result<void>(const std::string& path)>& fill) {
  if (Exists(destination)) return Fail("destination already exists: {}", destination);
  // The name differs only by its suffix, so the unfinished file lies in the destination's folder
  // and the final move stays within it.
  const std::string unfinished = destination + ".part";
  // A run that was killed may have left such a file, which could otherwise mix with the new data.
  TRY(db::RemoveSQLite(unfinished));
  Result<void> made = fill(unfinished);
  if (made) made = db::MoveSQLite(unfinished, destination);
  // The result of the removal is dropped, so that the caller sees the error that came first.
  if (!made) (void)db::RemoveSQLite(unfinished);
  return made;
}

std::string sqliteSource(const Environment& environment, const Flags& flags) {
  return flags.Has("src") ? flags.Text("src") : environment.GetDBPath();
}

Result<void> dump(const Environment& environment, const Flags& flags) {
  const PrivateFolder folder = TRY(PrivateFolder::Create());
  const std::string backup = folder.Path() + "/backup.db";
  // The SQLite file of a panel that has moved is out of date.
  if (environment.IsPostgres() && !flags.Has("src"))
    TRY(store::ExportPostgresToSQLite(db::ForReading(environment.GetDBDSN()), backup));
  else TRY(backUp(sqliteSource(environment, flags), backup));
  // A damaged database is dumped anyway, to save what is readable.
  logger::WarnIfFailed(db::ValidateSQLiteDB(backup), "the dump may lack rows");
  return db::DumpSQLite(backup, flags.Text("dump"));
}

Result<void> unpack(const std::string& file, const std::string& path) {
  using host::ImportKind;
  // If sniffing fails, the file is treated as unrecognized and tried as SQL text, so RestoreSQLite
  // has the last word on it.
  switch (host::SniffUploadKind(file).value_or(ImportKind::Unrecognized)) {
    case ImportKind::PgDump: return Fail("{} is a backup of a PostgreSQL database; use pg_restore", file);
    case ImportKind::SqliteFile: TRY(backUp(file, path)); return db::ValidateSQLiteDB(path);
    case ImportKind::Unrecognized:  // maybe statements behind a comment
    case ImportKind::SqliteDump: return db::RestoreSQLite(file, path);
  }
  // Each kind above returns; a new ImportKind needs a case of its own, since getting here is
  // undefined behavior.
  std::unreachable();
}

Result<void> restore(const std::string& file, const std::string& destination, bool isTrial) {
  // All steps work on the unfinished file, so if one fails, makeDatabase removes it and no
  // destination appears.
  return makeDatabase(destination, [&](const std::string& path) -> Result<void> {
    TRY(unpack(file, path));
    TRY(store::PrepareSQLiteForMigration(path));
    // Otherwise the masters of this panel would take what it lacks now as deleted.
    db::Database restored(db::ForeignSqlite(path));
    TRY(store::RenewDataId(restored));
    TRY(store::SetLead(restored, isTrial ? store::Lead::Rests : store::Lead::Waits));
    // An explicit close lets its error count, and comes before the file is moved to its final
    // name.
    return restored.Close();
  });
}

Result<void> migrateCopy(const Environment& environment) {
  return MigrateDB(*TRY(wiring::Storage::Open(environment)));
}

// Takes the claim of the panel that uses this database, so that none can change it from now on.
Result<db::Claim> claimSource(const Environment& source) {
  auto claim = db::Claim::Take(source);
  if (claim || !claim.error().Is(db::Taken)) return claim;
  return Fail("{}; stop it first, as the copy would lack what changes until the panel uses it",
              claim.error().Text);
}

Result<db::Claim> claimSqlite(const std::string& path) {
  const std::filesystem::path file = std::filesystem::absolute(path);
  Environment source;
  // The folder of the file is taken as a panel's folder; if the database path that follows from it
  // is this file, a panel may be using it.
  source.Set("TOLVI_DB_FOLDER", file.parent_path());
  // A panel in the same folder doesn't use a file of another name.
  return file == source.GetDBPath() ? claimSource(source) : db::Claim();
}

Result<void> copyToPostgres(Environment& environment, const Flags& flags) {
  // The SQLite file of a panel that has moved is out of date.
  if (environment.IsPostgres() && !flags.Has("src"))
    return FailAs(
        UsageError,
        "the panel already uses PostgreSQL; name the SQLite database with -src to replace its data");
  TRY(Codec::FromEnvironment(environment));  // fail before any row is replaced
  // Taken before the environment is switched to PostgreSQL, and held by name to the end, so that a
  // panel can't change the source after its backup.
  const db::Claim source = TRY(claimSqlite(sqliteSource(environment, flags)));
  environment.Set("TOLVI_DB_TYPE", "postgres");
  // Now the environment names the destination, so this second claim keeps a panel off the
  // PostgreSQL database whose rows are replaced.
  const db::Claim claim = TRY(db::Claim::Take(environment));
  const PrivateFolder folder = TRY(PrivateFolder::Create());
  const std::string backup = folder.Path() + "/backup.db";
  TRY(backUp(sqliteSource(environment, flags), backup));
  // The backup is validated and prepared before MigrateData touches the destination, so a source
  // that fails these steps costs no data there.
  TRY(db::ValidateSQLiteDB(backup));
  TRY(store::PrepareSQLiteForMigration(backup));
  TRY(store::MigrateData(backup, environment.GetDBDSN()));
  TRY(Wrap(migrateCopy(environment), "the rows are copied, but not yet in today's form"));
  fmt::print(
      "Copied. The panel uses the new database once TOLVI_DB_TYPE is \"postgres\" and TOLVI_DB_DSN names "
      "it.\n");
  return {};
}

Result<void> copyFromPostgres(const Environment& environment, const std::string& destination) {
  const std::string dsn = db::ForReading(environment.GetDBDSN());
  // A separate environment makes the claim go to the PostgreSQL database, whichever type the panel
  // itself is set to.
  const Environment source({{"TOLVI_DB_TYPE", "postgres"}, {"TOLVI_DB_DSN", dsn}});
  const db::Claim claim = TRY(claimSource(source));
  TRY(makeDatabase(destination,
                   [&](const std::string& path) { return store::ExportPostgresToSQLite(dsn, path); }));
  fmt::print("Copied. The panel uses the new database once it is {} and TOLVI_DB_TYPE is unset.\n",
             environment.GetDBPath());
  return {};
}

Result<void> migrateDb(Environment& environment, const Flags& flags) {
  TRY(checkMigration(flags));
  // Restoring needs nothing but the two paths and the trial flag, so it comes before the
  // environment file is read.
  if (flags.Has("restore")) return restore(flags.Text("restore"), flags.Text("dst"), flags.IsOn("trial"));
  TRY(LoadEnvironmentFile(environment));
  if (flags.Has("dump")) return dump(environment, flags);

  // Set after the file is loaded, so that -dsn wins over a stored TOLVI_DB_DSN.
  if (flags.Has("dsn")) environment.Set("TOLVI_DB_DSN", flags.Text("dsn"));
  if (environment.GetDBDSN().empty()) return FailAs(UsageError, "a copy needs -dsn or TOLVI_DB_DSN");
  return flags.IsOn("copy") ? copyToPostgres(environment, flags)
                            : copyFromPostgres(environment, flags.Text("dst"));
}

constexpr Command databaseCommands[] = {
    {"migrate", "bring data of older versions into today's form", {}, migrate},
    {"migrate-db", "dump, restore, or copy the database into PostgreSQL and back", migrateDbFlags, migrateDb},
    {"encrypt-tokens", "seal every stored secret anew under the active key", {}, encryptTokens},
};

}  // namespace

std::span<const Command> DatabaseCommands() { return databaseCommands; }

}  // namespace app
