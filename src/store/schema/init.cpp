/*
 * Takes the panel from its environment to a database that it can work with. FindDatabase settles
 * where the data lives, AwaitServer only waits for a server, and InitDB connects, checks the file,
 * builds the schema and migrates. Both waits share one retry loop, and InitDB stops at the first
 * step that fails.
 */
#include "store/schema/init.h"

#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/process/environment.h"
#include "db/schema.h"
#include "db/sqlite_files.h"
#include "store/panel/lead.h"
#include "store/schema/migrations.h"
#include "store/schema/tables.h"

namespace store {
namespace {

constexpr int mostAttempts = 10;

Result<void> connect(db::Database& database, const Context& context, std::chrono::milliseconds pause) {
  for (int attempt = 1;; ++attempt) {
    const auto answered = database.Execute("SELECT 1");
    if (answered) return {};
    // Waiting helps only against an unreachable server, so another error ends the loop at once.
    // The tenth failure returns without a sleep: nine pauses, or 18 seconds at the usual two.
    if (!answered.error().Is(db::Unreachable) || attempt == mostAttempts)
      return tl::unexpected(answered.error());
    logger::Warning("waiting for the database, attempt {} of {}", attempt, mostAttempts);
    if (!context.Sleep(pause)) return context.Check();
  }
}

}  // namespace

Result<db::Source> FindDatabase(const Environment& environment) {
  if (!environment.IsPostgres()) TRY(MakeFolder(environment.GetDBFolderPath()));
  else if (environment.GetDBDSN().empty())
    return Fail("TOLVI_DB_TYPE says PostgreSQL, but TOLVI_DB_DSN is empty");
  return db::SourceOf(environment);
}

Result<void> AwaitServer(const db::Source& source) {
  db::Database database(source);
  return database.IsPostgres() ? connect(database, {}, UsualPause) : Result<void>();
}

Result<void> InitDB(db::Database& database, const Context& context, std::chrono::milliseconds pause) {
  database.Reopen();
  if (const auto connected = connect(database, context, pause); !connected)
    return tl::unexpected(db::ToldWhatToDo(database, connected.error()));
  // Writing to a damaged file would destroy what could still be recovered.
  TRY(db::CheckNotDamaged(database));
  // Has to be asked before PrepareSchema, which creates this table and would make a new database
  // look like an old one.
  const bool isNew = !TRY(db::HasTable(database, "settings"));
  TRY(PrepareSchema(database));
  TRY(EnsureSecret(database));
  return isNew ? MarkAsMigrated(database) : RunMigrations(database, Migrations());
}

}  // namespace store
