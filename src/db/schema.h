// Inspects and changes the schema, so that the tables match their records even if an older version made them.
#pragma once

#include "db/record.h"

namespace db {

// An index that a record can't declare on a single field.
struct TableIndex {
  const char* Name;
  const char* Table;
  const char* Columns;  // "node_id, email", or an expression
  Index Kind = Index::Plain;
};

// Creates missing tables, columns and indexes, and replaces NULL with 0 in numeric columns that aren't
// optional. On PostgreSQL, turns flags that are numbers or text into BOOLEAN. Never drops, renames or retypes
// anything else. An index that a field declares is named idx_TABLE_COLUMN.
Result<void> PrepareTables(Handle& transaction, std::span<const Table* const> tables,
                           std::span<const TableIndex> indexes = {});

struct StoredColumn {
  std::string Name;
  bool Nullable = false;
  std::string Type;  // as the engine calls it
};
using ColumnsByTable = std::map<std::string, std::vector<StoredColumn>>;

// Returns the tables and columns that the database has.
Result<ColumnsByTable> StoredTables(Handle& handle);

Result<bool> HasTable(Handle& handle, const std::string& table);
Result<bool> HasColumn(Handle& handle, const std::string& table, const std::string& column);

// Does nothing if there is no such column.
Result<void> DropColumn(Handle& handle, const std::string& table, const std::string& column);

// Makes the ids that the table generates from now on greater than `last`. On PostgreSQL a rollback doesn't
// undo it.
Result<void> ContinueIdsAfter(Handle& handle, const std::string& table, std::int64_t last);

}  // namespace db
