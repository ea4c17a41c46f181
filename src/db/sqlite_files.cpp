/*
 * Checks, backs up, restores, moves, links and removes whole SQLite databases. Functions that take
 * a Database work while it is open, whereas moving, linking and removing act on closed files and
 * take the companion files along. Backup and restore first create an empty destination, which
 * claims its name, then let SQLite fill it, and remove it again if that fails.
 */
#include "db/sqlite_files.h"

#include <cstring>
#include <filesystem>

#include <unistd.h>

#include "base/files/files.h"
#include "db/sqlite_handle.h"

namespace db {
namespace {

constexpr const char* companions[] = {"-wal", "-shm", "-journal"};

Result<void> runStatement(sqlite3* handle, const char* sql) {
  if (sqlite3_exec(handle, sql, nullptr, nullptr, nullptr) == SQLITE_OK) return {};
  return Fail("{}", sqlite3_errmsg(handle));
}

// Leaves out the pages that the database has in stock, and with them what was deleted.
Result<void> copy(const std::string& from, const std::string& to) {
  const SqliteHandle source = TRY(OpenSqlite(from, SqliteOrigin::Own));
  // VACUUM INTO accepts an existing destination only if it is empty, as CreateSqliteFile leaves
  // it.
  const SqliteStatement copying = TRY(PrepareSqlite(source.get(), "VACUUM INTO ?"));
  sqlite3_bind_text64(copying.get(), 1, to.data(), to.size(), SQLITE_STATIC, SQLITE_UTF8);
  if (sqlite3_step(copying.get()) != SQLITE_DONE) return Fail("{}", LastSqliteError(source.get()));
  return {};
}

// A dump needs no pragmas, and some of them have effects outside its database.
int ignorePragmas(void*, int action, const char*, const char*, const char*, const char*) {
  return action == SQLITE_PRAGMA ? SQLITE_IGNORE : SQLITE_OK;
}

// The work of a real dump grows with its length. That of a recursive query need never end.
struct StepBudget {
  static constexpr int stepsAtOnce = 1000;
  static constexpr std::int64_t stepsPerByte = 100;

  // SQLite calls this about every 1000 steps and interrupts the statement when the result isn't
  // zero. A dump of 50,000 bytes has 5,000,000 steps: 5,000 calls bring Left to 0, and the next
  // one stops it.
  static int Spend(void* budget) { return (static_cast<StepBudget*>(budget)->Left -= stepsAtOnce) < 0; }

  std::int64_t Left;
};

Result<void> replay(const std::string& sql, const std::string& destination) {
  // sqlite3_exec takes a C string, so it would stop at the zero byte and silently drop the rest.
  if (sql.find('\0') != sql.npos) return Fail("the dump holds a zero byte");
  StepBudget budget{.Left = StepBudget::stepsPerByte * std::ssize(sql)};
  const SqliteHandle handle = TRY(OpenSqlite(destination, SqliteOrigin::Foreign));
  sqlite3_set_authorizer(handle.get(), ignorePragmas, nullptr);
  sqlite3_progress_handler(handle.get(), StepBudget::stepsAtOnce, StepBudget::Spend, &budget);
  const Result<void> done = runStatement(handle.get(), sql.c_str());
  // Comes before the check of `done`, whose error would only say that the statement was
  // interrupted.
  if (budget.Left < 0) return Fail("the dump takes too much work for its size");
  TRY(done);
  // A transaction is still open if the dump was cut off before its COMMIT. Closing the handle
  // would roll everything back.
  if (!sqlite3_get_autocommit(handle.get())) return Fail("the dump has no end");
  const SqliteStatement tables = TRY(PrepareSqlite(handle.get(), "SELECT 1 FROM sqlite_schema"));
  // An empty dump runs without an error too, so success alone doesn't show that anything was
  // restored.
  if (sqlite3_step(tables.get()) != SQLITE_ROW) return Fail("the dump holds no table");
  return {};
}

Result<void> linkOrCopy(const std::string& from, const std::string& to) {
  std::error_code error;
  std::filesystem::create_hard_link(from, to, error);
  // A copy that succeeds clears the error of the failed link. Neither call replaces an existing
  // file.
  if (error) std::filesystem::copy_file(from, to, error);
  if (error) return Fail("copy {}: {}", from, error.message());
  return {};
}

}  // namespace

Result<void> ValidateSQLiteDB(const std::string& path) {
  if (access(path.c_str(), F_OK) != 0) return Fail("stat {}: {}", path, std::strerror(errno));
  const SqliteHandle handle = TRY(OpenSqlite(path, SqliteOrigin::Foreign));
  const SqliteStatement check = TRY(PrepareSqlite(handle.get(), "PRAGMA integrity_check;"));
  if (sqlite3_step(check.get()) != SQLITE_ROW) return Fail("{}", sqlite3_errmsg(handle.get()));
  // The answer is a single row "ok", or else one row for each problem, of which the first is
  // reported.
  const std::string answer = reinterpret_cast<const char*>(sqlite3_column_text(check.get(), 0));
  if (answer != "ok") return Fail("sqlite integrity check failed: {}", answer);
  return {};
}

Result<void> CheckNotDamaged(Database& database) {
  if (database.IsPostgres()) return {};
  const auto verdict = database.Query<std::string>("PRAGMA quick_check(1)");
  // Damage shows in two ways: the query itself fails, or it succeeds and its row names a problem.
  // The second is no error yet, so Damaged is attached to it below.
  if (!verdict) return tl::unexpected(ToldWhatToDo(database, verdict.error()));
  if (verdict->at(0) == "ok") return {};
  return tl::unexpected(ToldWhatToDo(database, {verdict->at(0), {&Damaged}}));
}

Error ToldWhatToDo(const Database& database, Error error) {
  if (!error.Is(Damaged)) return error;
  // Keeps the message on one line.
  std::ranges::replace(error.Text, '\n', ' ');
  error.Text = fmt::format(
      "{0} is damaged ({1}); stop the panel, move {0} and {0}-wal elsewhere, and put a backup in their place",
      database.Path(), error.Text);
  return error;
}

Result<void> Vacuum(Database& database) {
  if (!database.IsPostgres()) TRY(database.Execute("VACUUM main"));
  return {};
}

Result<void> BackupSQLite(Database& database, const std::string& destination) {
  if (database.IsPostgres()) return Fail("sqlite backup is unavailable for PostgreSQL");
  // Holding a connection keeps the database from being closed meanwhile.
  const Result<void> done = database.Snapshot([&](Handle&) -> Result<void> {
    if (!TRY(CreateSqliteFile(destination)))
      return Fail("sqlite backup destination already exists: {}", destination);
    // Only a file created just above is removed on failure. One that existed before has already
    // led to a return, and stays as it was.
    Result<void> copied = copy(database.Path(), destination);
    if (!copied) (void)RemoveSQLite(destination);
    return copied;
  });
  if (!done && done.error().Is(Closed)) return Fail("database is not initialized");
  return done;
}

Result<void> RestoreSQLite(const std::string& dump, const std::string& destination) {
  // Read before the destination is created, so that an unreadable dump leaves nothing to clean up.
  const std::string sql = TRY(ReadFile(dump));
  if (!TRY(CreateSqliteFile(destination))) return Fail("destination already exists: {}", destination);
  // The handle within replay is closed once it returns, so the files may be removed here.
  if (auto replayed = replay(sql, destination); !replayed) {
    (void)RemoveSQLite(destination);
    return Wrap(std::move(replayed).error(), "restore failed");
  }
  return {};
}

Result<void> MoveSQLite(const std::string& from, const std::string& to) {
  std::error_code error;
  for (const char* companion : companions) {
    // Goes even if `from` has no such companion: SQLite would take an old log beside the moved
    // file for its own.
    std::filesystem::remove(to + companion, error);
    if (error) return Fail("remove {}{}: {}", to, companion, error.message());
    if (!std::filesystem::exists(from + companion, error)) continue;
    std::filesystem::rename(from + companion, to + companion, error);
    if (error) return Fail("rename {}{}: {}", from, companion, error.message());
  }
  std::filesystem::rename(from, to, error);
  if (error) return Fail("rename {}: {}", from, error.message());
  return {};
}

Result<void> LinkSQLite(const std::string& from, const std::string& to) {
  // The main file comes first, so that an existing `to` fails before any companion is touched.
  TRY(linkOrCopy(from, to));
  for (const char* companion : companions)
    if (access((from + companion).c_str(), F_OK) == 0) TRY(linkOrCopy(from + companion, to + companion));
  return {};
}

Result<void> RemoveSQLite(const std::string& path) {
  std::error_code error;
  for (const char* companion : companions) std::filesystem::remove(path + companion, error);
  // Removing a file that doesn't exist sets no error, so a missing database counts as removed.
  std::filesystem::remove(path, error);
  if (error) return Fail("remove {}: {}", path, error.message());
  return {};
}

}  // namespace db
