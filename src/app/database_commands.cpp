#include <filesystem>

#include "app/commands.h"
#include "app/maintenance.h"
#include "base/files.h"
#include "db/sqlite_files.h"
#include "store/copies.h"
#include "store/init.h"
#include "store/rekey.h"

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
      store::MigrateNodeTokensToActiveKey(storage->Database, storage->Writer, storage->Codec);
  if (!rekeyed) return Wrap(rekeyed.error(), "token migration failed");
  fmt::print("node-token migration complete: {} re-encrypted, {} already current/skipped\n", rekeyed->Changed,
             rekeyed->Skipped);
  return {};
}

constexpr Flag migrateDbFlags[] = {
    {"dump", "FILE", "write the SQLite database as SQL text into a new file"},
    {"restore", "FILE", "make a new SQLite database of such a text, at -dst"},
    {"dst", "PATH", "where -restore puts it"},
    {"copy", nullptr, "replace the PostgreSQL database of -dsn with the SQLite database"},
    {"dsn", "DSN", "the PostgreSQL database; TOLVI_DB_DSN keeps its password off the command line"},
    {"src", "PATH", "the SQLite database that -dump and -copy read (the panel's own)"},
};

// A panel may be writing to it.
Result<void> backUp(const std::string& path, const std::string& destination) {
  if (!std::filesystem::exists(path)) return Fail("no database at {}", path);
  db::Database database(db::Sqlite(path));
  return db::BackupSQLite(database, destination);
}

Result<void> dump(const std::string& source, const std::string& file) {
  const PrivateFolder folder = TRY(PrivateFolder::Create());
  const std::string backup = folder.Path() + "/backup.db";
  TRY(backUp(source, backup));
  return db::DumpSQLite(backup, file);
}

Result<void> copyToPostgres(const std::string& source, Environment& environment) {
  const PrivateFolder folder = TRY(PrivateFolder::Create());
  const std::string backup = folder.Path() + "/backup.db";
  TRY(backUp(source, backup));
  TRY(db::ValidateSQLiteDB(backup));
  TRY(store::PrepareSQLiteForMigration(backup));
  TRY(store::MigrateData(backup, environment.GetDBDSN()));

  environment.Set("TOLVI_DB_TYPE", "postgres");
  const auto storage = TRY(Storage::Open(environment));
  if (const auto migrated = MigrateDB(*storage); !migrated) fmt::print(stderr, "{}\n", migrated.error().Text);
  fmt::print(
      "Copied. The panel uses the new database once TOLVI_DB_TYPE is \"postgres\" and TOLVI_DB_DSN names "
      "it.\n");
  return {};
}

Result<void> migrateDb(Environment& environment, const Flags& flags) {
  if (flags.Has("dump") + flags.Has("restore") + flags.IsOn("copy") != 1)
    return FailAs(UsageError, "exactly one of -dump, -restore and -copy is needed");
  if (flags.Has("restore") != flags.Has("dst"))
    return FailAs(UsageError, "-restore and -dst belong together");
  if (flags.Has("restore")) return db::RestoreSQLite(flags.Text("restore"), flags.Text("dst"));

  LoadEnvironmentFile(environment);
  const std::string source = flags.Has("src") ? flags.Text("src") : environment.GetDBPath();
  if (flags.Has("dump")) return dump(source, flags.Text("dump"));
  if (flags.Has("dsn")) environment.Set("TOLVI_DB_DSN", flags.Text("dsn"));
  if (environment.GetDBDSN().empty()) return FailAs(UsageError, "-copy needs -dsn or TOLVI_DB_DSN");
  return copyToPostgres(source, environment);
}

constexpr Command commands[] = {
    {"migrate", "bring data of older versions into today's form", {}, migrate},
    {"migrate-db", "dump, restore, or copy the database into PostgreSQL", migrateDbFlags, migrateDb},
    {"encrypt-tokens", "seal every stored secret anew under the active key", {}, encryptTokens},
};

}  // namespace

std::span<const Command> DatabaseCommands() { return commands; }

}  // namespace app
