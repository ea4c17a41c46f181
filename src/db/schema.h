// Brings the tables in a database to what the records say, also those that an older version made.
#pragma once

#include "db/record.h"

namespace db {

struct TableIndex {
  const char* Name;
  const char* Table;
  const char* Columns;  // "node_id, email", or an expression
  Index Kind = Index::Plain;
};

// Creates missing tables, columns and indexes, and turns stored nulls of numbers into 0. Drops, renames and
// retypes nothing. Columns that a record indexes by itself get the index idx_TABLE_COLUMN.
Result<void> PrepareTables(Handle& transaction, std::span<const Table* const> tables,
                           std::span<const TableIndex> indexes = {});

struct StoredColumn {
  std::string Name;
  bool Nullable = false;
};
using ColumnsByTable = std::map<std::string, std::vector<StoredColumn>>;
Result<ColumnsByTable> StoredTables(Handle& handle);

Result<bool> HasTable(Handle& handle, const std::string& table);
Result<bool> HasColumn(Handle& handle, const std::string& table, const std::string& column);

// Turns a flag that an older version stored as a number or text into a boolean. SQLite knows no difference.
Result<void> MakeBoolean(Handle& transaction, const Table& table, const std::string& column);

Result<void> DropColumn(Handle& handle, const std::string& table, const std::string& column);  // if it exists

// Makes the ids that the table generates from now on greater than `last`. On PostgreSQL a rollback doesn't
// undo it.
Result<void> ContinueIdsAfter(Handle& handle, const std::string& table, std::int64_t last);

// Makes an empty table generate ids from 1 again, and returns true. On PostgreSQL, where a rollback couldn't
// undo it, does nothing and returns false.
Result<bool> RestartIds(Handle& handle, const std::string& table);

}  // namespace db
