#include "db/schema.h"

#include <set>

#include "db/kept_texts.h"

namespace db {
namespace {

std::string quoted(std::string text) {
  for (std::size_t at = 0; (at = text.find('\'', at)) != text.npos; at += 2) text.insert(at, 1, '\'');
  return "'" + text + "'";
}

const char* columnType(const Member& member) {
  if (std::holds_alternative<std::int64_t*>(member)) return "BIGINT";
  if (std::holds_alternative<bool*>(member)) return "BOOLEAN";
  if (std::holds_alternative<double*>(member)) return "DOUBLE PRECISION";
  return "TEXT";
}

// Returns the column's type and default, in a form that both engines accept.
std::string declare(const Field& field, const void* blank) {
  const Member member = field.Of(blank);
  if (std::holds_alternative<std::optional<std::int64_t>*>(member)) return "BIGINT";
  const Value value = StoredForm(field, blank);
  std::string text;
  if (auto* number = std::get_if<std::int64_t>(&value)) text = std::to_string(*number);
  else if (auto* real = std::get_if<double>(&value)) text = fmt::format("{}", *real);
  else text = *TextOf(value);
  return fmt::format("{} NOT NULL DEFAULT {}", columnType(member), quoted(std::move(text)));
}

Result<void> create(Handle& handle, const Table& table) {
  const std::span columns(table.Columns);
  std::string sql = table.GivenKey        ? ""
                    : handle.IsPostgres() ? "id BIGSERIAL PRIMARY KEY"
                                          : "id INTEGER PRIMARY KEY AUTOINCREMENT";
  for (const Field& field : columns.subspan(table.GivenKey ? 0 : 1))
    sql += fmt::format("{}{} {}", sql.empty() ? "" : ", ", field.Column, declare(field, table.Blank));
  std::string keys;
  for (const Field& field : columns.first(static_cast<std::size_t>(table.GivenKey)))
    keys += fmt::format("{}{}", keys.empty() ? "" : ", ", field.Column);
  if (!keys.empty()) sql += fmt::format(", PRIMARY KEY({})", keys);
  return handle.Execute(fmt::format("CREATE TABLE {}({})", table.Name, sql));
}

// Older versions declared some flags as numbers or text, for which PostgreSQL refuses "WHERE enable".
Result<void> makeBoolean(Handle& handle, const Table& table, const Field& field) {
  // PostgreSQL can't change the type of a column that has a default.
  const std::string alter = fmt::format("ALTER TABLE {} ALTER COLUMN {} ", table.Name, field.Column);
  TRY(handle.Execute(alter + "DROP DEFAULT"));
  TRY(handle.Execute(alter + fmt::format("TYPE BOOLEAN USING COALESCE({}::text IN ('1', 'true', 't', "
                                         "'yes'), FALSE)",
                                         field.Column)));
  const bool isSet = std::get<std::int64_t>(StoredForm(field, table.Blank));
  return handle.Execute(alter + (isSet ? "SET DEFAULT TRUE" : "SET DEFAULT FALSE"));
}

// Adds missing columns and zeroes NULL numbers: adding to a NULL counter yields NULL or the largest value.
Result<void> complete(Handle& handle, const Table& table, const std::vector<StoredColumn>& stored) {
  std::string changes;
  std::string condition;
  for (const Field& field : table.Columns) {
    const auto found = std::ranges::find(stored, field.Column, &StoredColumn::Name);
    if (found == stored.end()) {
      TRY(handle.Execute(fmt::format("ALTER TABLE {} ADD COLUMN {} {}", table.Name, field.Column,
                                     declare(field, table.Blank))));
      continue;
    }
    const Member member = field.Of(table.Blank);
    if (handle.IsPostgres() && std::holds_alternative<bool*>(member) && found->Type != "boolean")
      TRY(makeBoolean(handle, table, field));
    const bool isNumber =
        std::holds_alternative<std::int64_t*>(member) || std::holds_alternative<double*>(member);
    if (!found->Nullable || !isNumber || &field == &table.Columns.front()) continue;
    changes += fmt::format("{}{} = COALESCE({}, 0)", changes.empty() ? "" : ", ", field.Column, field.Column);
    condition += fmt::format("{}{} IS NULL", condition.empty() ? "" : " OR ", field.Column);
  }
  if (changes.empty()) return {};
  return handle.Execute(fmt::format("UPDATE {} SET {} WHERE {}", table.Name, changes, condition));
}

// See db/kept_texts.h.
Result<void> addHashes(Handle& handle, const Table& table, const std::vector<StoredColumn>& stored) {
  for (const Field& field : table.Columns) {
    if (!IsLongText(table.Name, field.Column)) continue;
    if (std::ranges::count(stored, HashColumn(field.Column), &StoredColumn::Name)) continue;
    TRY(handle.Execute(
        fmt::format("ALTER TABLE {} ADD COLUMN {}", table.Name, HashDefinition(field.Column))));
  }
  return {};
}

using Names = std::set<std::string>;

Result<Names> storedIndexes(Handle& handle) {
  const auto names = TRY(handle.Query<std::string>(
      handle.IsPostgres() ? "SELECT indexname FROM pg_indexes WHERE schemaname = current_schema()"
                          : "SELECT name FROM sqlite_schema WHERE type = 'index'"));
  return Names(names.begin(), names.end());
}

// "IF NOT EXISTS" would still lock the table, and deadlock with the writes of a running panel.
Result<void> createIndex(Handle& handle, const TableIndex& index, const Names& existing) {
  if (existing.contains(index.Name)) return {};
  return handle.Execute(fmt::format("CREATE {} INDEX {} ON {}({})",
                                    index.Kind == Index::Unique ? "UNIQUE" : "", index.Name, index.Table,
                                    index.Columns));
}

Result<void> prepare(Handle& handle, const Table& table, const ColumnsByTable& stored,
                     std::span<const TableIndex> indexes, const Names& existing) {
  const auto found = stored.find(table.Name);
  if (found != stored.end()) TRY(complete(handle, table, found->second));
  else TRY(create(handle, table));
  if (handle.IsPostgres())
    TRY(addHashes(handle, table, found == stored.end() ? std::vector<StoredColumn>() : found->second));
  for (const Field& field : table.Columns) {
    if (field.Indexed == Index::None) continue;
    const std::string name = fmt::format("idx_{}_{}", table.Name, field.Column);
    TRY(createIndex(handle, {name.c_str(), table.Name.c_str(), field.Column, field.Indexed}, existing));
  }
  for (const TableIndex& index : indexes)
    if (table.Name == index.Table) TRY(createIndex(handle, index, existing));
  return {};
}

}  // namespace

Result<void> PrepareTables(Handle& transaction, std::span<const Table* const> tables,
                           std::span<const TableIndex> indexes) {
  const auto stored = TRY(StoredTables(transaction));
  const Names existing = TRY(storedIndexes(transaction));
  for (const Table* table : tables)
    TRY(Wrap(prepare(transaction, *table, stored, indexes, existing), "table {}", table->Name));
  return {};
}

Result<ColumnsByTable> StoredTables(Handle& handle) {
  const char* sql =
      handle.IsPostgres()
          ? "SELECT table_name, column_name, is_nullable = 'YES', data_type FROM information_schema.columns "
            "WHERE table_schema = current_schema()"
          : "SELECT t.name, c.name, c.\"notnull\" = 0, c.type FROM sqlite_schema AS t "
            "JOIN pragma_table_info(t.name) AS c WHERE t.type = 'table'";
  ColumnsByTable tables;
  for (auto& [table, column, nullable, type] :
       TRY((handle.Query<std::string, std::string, bool, std::string>(sql))))
    tables[table].push_back({std::move(column), nullable, std::move(type)});
  return tables;
}

Result<bool> HasTable(Handle& handle, const std::string& table) {
  return TRY(StoredTables(handle)).contains(table);
}

Result<bool> HasColumn(Handle& handle, const std::string& table, const std::string& column) {
  const auto tables = TRY(StoredTables(handle));
  const auto found = tables.find(table);
  return found != tables.end() &&
         std::ranges::find(found->second, column, &StoredColumn::Name) != found->second.end();
}

Result<void> DropColumn(Handle& handle, const std::string& table, const std::string& column) {
  if (TRY(HasColumn(handle, table, column)))
    TRY(handle.Execute(fmt::format("ALTER TABLE {} DROP COLUMN {}", table, column)));
  return {};
}

Result<void> ContinueIdsAfter(Handle& handle, const std::string& table, std::int64_t last) {
  if (!handle.IsPostgres()) {
    TRY(handle.Execute("DELETE FROM sqlite_sequence WHERE name = ?", table));
    return handle.Execute("INSERT INTO sqlite_sequence(name, seq) VALUES(?, ?)", table, last);
  }
  // A sequence that only ever rises does no harm if the transaction is rolled back.
  return handle.Execute(
      "SELECT setval(s, GREATEST(nextval(s), ? + 1), false) "
      "FROM pg_get_serial_sequence(?, 'id') AS s WHERE s IS NOT NULL",
      last, table);
}

}  // namespace db
