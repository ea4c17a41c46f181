/*
 * Moves the panel's rows between SQLite and PostgreSQL, from a live database or from an archive.
 * Both ways feed a TableCopy for each table, which converts every value to the type of the model's
 * field and inserts in batches. The schema of the target must exist before, and the id sequences
 * are raised after all rows are in. The copying runs in one transaction of the target.
 */
#include "store/schema/copies.h"

#include <filesystem>

#include <unistd.h>

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "db/expressions.h"
#include "db/postgres_tools.h"
#include "db/schema.h"
#include "db/sqlite_files.h"
#include "store/schema/tables.h"

namespace store {
namespace {

// A batch is written as soon as it reaches either limit, 200 rows or 16 MiB of text, so that a few
// huge settings don't pile up in memory.
constexpr std::size_t rowsAtOnce = 200;
constexpr std::size_t bytesAtOnce = 16 << 20;

// "5" and "5.0" both give 5, while "5.5" and "abc" give nullopt.
std::optional<db::Value> toInteger(const std::string& text) {
  if (const auto number = ParseInteger(text)) return *number;
  const auto real = ParseNumber<double>(text);  // 5.0
  // The limit lies below the largest 64-bit integer, about 9.22e18, so the cast can't overflow. It
  // also stops infinity, and NaN fails the comparison with its own truncation.
  if (!real || *real != std::trunc(*real) || std::abs(*real) > 9e18) return {};
  return static_cast<std::int64_t>(*real);
}

std::optional<db::Value> toBoolean(const std::string& text) {
  for (const char* yes : {"1", "t", "true", "yes"})
    if (EqualIgnoringCase(text, yes)) return std::int64_t{1};
  // An empty text counts as false, but other numbers such as "2" are refused.
  for (const char* no : {"0", "f", "false", "no", ""})
    if (EqualIgnoringCase(text, no)) return std::int64_t{0};
  return {};
}

// SQLite doesn't enforce column types, so old files may hold numbers as text, text as numbers and booleans as
// either. Returns nullopt if the value can't be converted.
std::optional<db::Value> convert(const Field& field, const void* blank, const db::Row& row, int column) {
  const Member member = field.Of(blank);
  const bool nullable = std::holds_alternative<std::optional<std::int64_t>*>(member);
  // A NULL where the model has no room for one becomes the value of the blank record.
  if (row.IsNull(column)) return nullable ? db::Value() : db::StoredForm(field, blank);
  std::string text(row.Text(column));
  if (nullable || std::holds_alternative<std::int64_t*>(member)) return toInteger(Trim(text));
  if (std::holds_alternative<bool*>(member)) return toBoolean(Trim(text));
  if (std::holds_alternative<double*>(member)) return ParseNumber<double>(Trim(text));
  // Text is kept as it is, including white space around it.
  return text;
}

// Takes the rows of one table and writes them in batches.
class TableCopy {
 public:
  // The rows have these columns. Those that the table lacks today are left out.
  TableCopy(db::Handle& target, const db::Table& table, const std::vector<std::string>& columns)
      : target_(target), table_(table) {
    // Each kept column remembers its place in the incoming row. Of id, old and name, where the
    // table lacks old, id stays at 0 and name at 2.
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const auto field = std::ranges::find(table.Columns, columns[i], &Field::Column);
      if (field == table.Columns.end()) continue;
      columns_.push_back({*field, static_cast<int>(i)});
      names_ += fmt::format("{}{}", names_.empty() ? "" : ", ", field->Column);
    }
    into_ = fmt::format("{}({}) VALUES", table.Name, names_);
  }

  // Selects just the columns that the table knows, so their places match only if the constructor
  // was given no others. copyTables sees to that.
  Result<std::int64_t> Run(db::Handle& source) {
    // The callback can't return an error, so the first one is kept here and the rows after it are
    // skipped.
    Result<void> done;
    TRY(source.Run(fmt::format("SELECT {} FROM {}", names_, table_.Name), {}, [&](const db::Row& row) {
      if (done) done = Take(row);
    }));
    TRY(done);
    return Finish();
  }

  Result<void> Take(const db::Row& row) {
    for (const auto& [field, column] : columns_) {
      auto value = convert(field, table_.Blank, row, column);
      const std::string* text = value ? db::TextOf(*value) : nullptr;
      // One unusable value fails the whole copy instead of being dropped silently. The row is
      // named by its first column.
      if (!value || (text && !db::CanStoreText(target_, *text)))
        return Fail("table {}, row {}, column {}: unusable value", table_.Name, row.Text(0), field.Column);
      if (text) bytes_ += text->size();
      values_.push_back(*std::move(value));
    }
    ++rows_;
    // values_ holds single values, not rows: with 5 columns the batch is full at 1000.
    if (values_.size() < rowsAtOnce * columns_.size() && bytes_ < bytesAtOnce) return {};
    return flush();
  }

  // Returns the number of rows.
  Result<std::int64_t> Finish() {
    // Writes what is left of the last batch. Without this call those rows would be lost.
    TRY(flush());
    return rows_;
  }

 private:
  struct Column {
    Field Of;
    int At;  // in the rows
  };

  Result<void> flush() {
    auto written = db::InsertRows(target_, into_, columns_.size(), values_, "");
    values_.clear();
    bytes_ = 0;
    return Wrap(std::move(written), "table {}", table_.Name);
  }

  db::Handle& target_;
  const db::Table& table_;
  std::vector<Column> columns_;
  std::string names_;
  std::string into_;
  std::vector<db::Value> values_;
  std::size_t bytes_ = 0;
  std::int64_t rows_ = 0;
};

// Clients, tombstones and counters in transit refer to rows by id, so an id must never be reused.
Result<void> raiseSequence(db::Handle& target, const db::Table& table) {
  // The 0 serves empty tables, whose MAX is NULL. With hosts up to 7 and tombstones up to 12, new
  // hosts continue after 12.
  std::string highest = fmt::format("SELECT 0 AS id UNION ALL SELECT MAX(id) FROM {}", table.Name);
  if (table.Name == "hosts") highest += " UNION ALL SELECT MAX(host_id) FROM host_tombstones";
  const auto found = TRY(target.Query<std::int64_t>(fmt::format("SELECT MAX(id) FROM ({}) AS ids", highest)));
  return db::ContinueIdsAfter(target, table.Name, found.at(0));
}

Result<void> raiseSequences(db::Handle& target) {
  for (const db::Table* table : Tables())
    if (!table->GivenKey) TRY(raiseSequence(target, *table));
  return {};
}

using Progress = std::function<void(const std::string& table, std::int64_t rows)>;

Result<void> copyTables(db::Handle& source, db::Handle& target, const Progress& progress) {
  const auto stored = TRY(db::StoredTables(source));
  for (const db::Table* table : Tables()) {
    // Comes before the lookup, so that a table which the source lacks ends up empty too.
    TRY(target.Execute("DELETE FROM " + table->Name));
    const auto found = stored.find(table->Name);
    if (found == stored.end()) continue;
    // Only columns that both sides have. Those an older source lacks get the default of the
    // target's column.
    std::vector<std::string> columns;
    for (const Field& field : table->Columns)
      if (std::ranges::find(found->second, field.Column, &db::StoredColumn::Name) != found->second.end())
        columns.emplace_back(field.Column);
    progress(table->Name, TRY(TableCopy(target, *table, columns).Run(source)));
  }
  return raiseSequences(target);
}

// Adds rows without deleting any, so the target's tables must be empty. Tables come in the order
// of the archive.
Result<void> copyArchive(db::ArchiveRows& rows, db::Handle& target) {
  std::set<std::string> found;
  while (rows.NextTable()) {
    const auto table = std::ranges::find(Tables(), rows.Table(), &db::Table::Name);
    if (table == Tables().end()) continue;
    found.insert(rows.Table());
    TableCopy copy(target, **table, rows.Columns());
    while (rows.NextRow()) TRY(copy.Take(rows));
    TRY(copy.Finish());
  }
  // The names are known only after the whole archive has been read, so the check comes after the
  // copying, still inside the caller's transaction.
  TRY(CheckPanelTables(found));
  return raiseSequences(target);
}

Result<void> checkIsOfAPanel(db::Database& database) {
  std::set<std::string> tables;
  for (const auto& [name, columns] : TRY(db::StoredTables(database))) tables.insert(name);
  return CheckPanelTables(tables);
}

// The panel has none. Those of an upload would run inside its writes from now on, and could for example undo
// every change of the password.
Result<void> dropTriggersAndViews(db::Database& sqlite) {
  // %w doubles the quotes within a name, so a"b becomes "a""b" and can't end the identifier early.
  const auto objects = TRY((sqlite.Query<std::string, std::string, std::string>(
      "SELECT lower(type), name, printf('\"%w\"', name) FROM sqlite_schema "
      "WHERE lower(type) IN ('trigger', 'view')")));
  for (const auto& [type, name, identifier] : objects) {
    logger::Warning("Import: the {} {} of the file is left out", type, Quoted(name));
    // Dropping a view also drops its triggers, which may come later in this list, hence IF EXISTS.
    TRY(sqlite.Execute(fmt::format("DROP {} IF EXISTS {}", type, identifier)));
  }
  return {};
}

// The snapshot makes the tables fit each other even if the source is written to meanwhile.
Result<void> copyDatabase(db::Database& source, db::Database& target, const Progress& progress) {
  return source.Snapshot([&](db::Handle& from) {
    return target.Transaction([&](db::Handle& to) { return copyTables(from, to, progress); });
  });
}

}  // namespace

Result<void> CheckPanelTables(const std::set<std::string>& tables) {
  for (const char* table : {"users", "settings", "inbounds"})
    if (!tables.contains(table))
      return Fail("not a korvo panel database: required table \"{}\" is missing", table);
  return {};
}

// The check comes first, so a file that isn't a panel's stays unchanged. Triggers are gone before
// the schema is touched.
Result<void> PrepareSQLiteForMigration(const std::string& path) {
  db::Database database(db::ForeignSqlite(path));
  TRY(checkIsOfAPanel(database));
  TRY(dropTriggersAndViews(database));
  TRY(PrepareSchema(database));
  return database.Close();
}

Result<void> MigrateData(const std::string& sqlitePath, const std::string& dsn) {
  if (access(sqlitePath.c_str(), F_OK) != 0)
    return Fail("source sqlite not found at {}: {}", sqlitePath, std::strerror(errno));
  if (Trim(dsn).empty()) return Fail("destination DSN is required");
  db::Database source(db::ForeignSqlite(sqlitePath));
  db::Database target(db::Postgres(dsn));
  TRY(PrepareSchema(target));
  // The counts are printed before the transaction commits, so a printed line doesn't mean that the
  // rows are kept.
  TRY(copyDatabase(source, target, [](const std::string& table, std::int64_t rows) {
    fmt::print(stderr, "{}: {} rows copied\n", table, rows);
  }));
  UpdateStatistics(target);
  return {};
}

Result<void> ConvertPostgresArchive(const std::string& archive, const std::string& schema,
                                    const std::string& destination) {
  db::ArchiveRows rows = TRY(db::ArchiveRows::Open(archive, schema));
  db::Database target(db::Sqlite(destination));
  TRY(PrepareSchema(target));
  TRY(target.Transaction([&](db::Handle& to) { return copyArchive(rows, to); }));
  return target.Close();
}

Result<void> ExportPostgresToSQLite(const std::string& dsn, const std::string& destination) {
  if (Trim(dsn).empty()) return Fail("source DSN is required");
  db::Database source(db::Postgres(dsn));
  // Checked before the old file is removed, so a wrong source doesn't cost an earlier export.
  TRY(Wrap(checkIsOfAPanel(source), "open postgres source"));
  TRY(db::RemoveSQLite(destination));
  db::Database target(db::Sqlite(destination));
  TRY(Wrap(PrepareSchema(target), "open sqlite destination"));
  Result<void> copied = copyDatabase(source, target, [](const std::string&, std::int64_t) {});
  // Closed even after a failed copy, since the file is removed next. An error in closing counts
  // only if the copy succeeded, so the first cause is what gets reported.
  Result<void> closed = target.Close();
  if (copied) copied = std::move(closed);
  if (!copied) (void)db::RemoveSQLite(destination);
  return copied;
}

}  // namespace store
