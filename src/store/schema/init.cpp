#include "store/schema/init.h"

#include "base/logger.h"
#include "db/schema.h"
#include "store/schema/migrations.h"
#include "store/schema/tables.h"

namespace store {
namespace {

constexpr int mostAttempts = 10;

Result<void> connect(db::Database& database, const Context& context, std::chrono::milliseconds pause) {
  for (int attempt = 1;; ++attempt) {
    const auto answered = database.Execute("SELECT 1");
    if (answered) return {};
    if (!answered.error().Is(db::Unreachable) || attempt == mostAttempts)
      return tl::unexpected(answered.error());
    logger::Warning("database: attempt {} of {}: {}", attempt, mostAttempts, answered.error().Text);
    if (!context.Sleep(pause)) return context.Check();
  }
}

// Writing into such a file would spoil what could still be saved.
Result<void> checkIsWhole(db::Database& database) {
  if (database.IsPostgres()) return {};
  std::string verdict = TRY(database.Query<std::string>("PRAGMA quick_check(1)")).at(0);
  if (verdict == "ok") return {};
  std::ranges::replace(verdict, '\n', ' ');
  return Fail("{} is damaged ({}); put a backup in its place", database.Path(), verdict);
}

}  // namespace

Result<void> InitDB(db::Database& database, const Context& context, std::chrono::milliseconds pause) {
  database.Reopen();
  TRY(connect(database, context, pause));
  TRY(checkIsWhole(database));
  const bool isNew = !TRY(db::HasTable(database, "settings"));
  TRY(PrepareSchema(database));
  return isNew ? RecordMigrations(database, Migrations()) : RunMigrations(database, Migrations());
}

}  // namespace store
