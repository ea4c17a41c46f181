// Tables and SQL made of a record's fields (base/fields.h). The first field is the key "id", which the
// database gives, unless the record has a GivenKey: the number of leading columns that are its key then.
//
// CreatedAt and UpdatedAt are ordinary columns: whoever writes a row sets them.
#pragma once

#include "base/fields.h"
#include "db/handle.h"

namespace db {

struct Table {
  const char* Name;
  std::span<const Field> Fields;  // those without a column are passed over
  const void* Blank;  // a new record: its values are the columns' defaults
  int GivenKey = 0;
};

template <class Record>
Table TableOf() {
  static const Record blank;
  if constexpr (requires { Record::GivenKey; })
    return {Record::Table, Record::Fields(), &blank, Record::GivenKey};
  return {Record::Table, Record::Fields(), &blank};
}

inline constexpr ErrorKind NotFound;  // "record not found"

// Creates the table and its indexes where they are missing.
Result<void> CreateTable(Handle& handle, const Table& table);

// The same as the templates below, for any record.
std::string SelectSql(const Table& table);
void Read(const Table& table, const Row& row, void* record);
Result<std::int64_t> Insert(Handle& handle, const Table& table, const void* record);
Result<void> InsertAll(Handle& handle, const Table& table, std::span<const void* const> records);
Result<std::int64_t> Save(Handle& handle, const Table& table, const void* record);

// Find<ClientRecord>(handle, "WHERE group_name = ? ORDER BY email", name)
template <class Record, class... Args>
Result<std::vector<Record>> Find(Handle& handle, const std::string& rest, const Args&... args) {
  const Table table = TableOf<Record>();
  std::vector<Record> records;
  TRY(handle.Run(SelectSql(table) + rest, std::array<Value, sizeof...(args)>{ToValue(args)...},
                 [&](const Row& row) { Read(table, row, &records.emplace_back()); }));
  return records;
}

// The first of them, or NotFound.
template <class Record, class... Args>
Result<Record> First(Handle& handle, const std::string& rest, const Args&... args) {
  auto records = TRY(Find<Record>(handle, rest + " LIMIT 1", args...));
  if (records.empty()) return FailAs(NotFound, "record not found");
  return std::move(records.front());
}

// Answers the new row's id.
template <class Record>
Result<std::int64_t> Insert(Handle& handle, const Record& record) {
  return Insert(handle, TableOf<Record>(), &record);
}

// Many rows with few statements.
template <class Record>
Result<void> InsertAll(Handle& handle, const std::vector<Record>& records) {
  std::vector<const void*> pointers;
  for (const Record& record : records) pointers.push_back(&record);
  return InsertAll(handle, TableOf<Record>(), pointers);
}

// Writes every column of the row with the record's key; answers the number of changed rows.
template <class Record>
Result<std::int64_t> Save(Handle& handle, const Record& record) {
  return Save(handle, TableOf<Record>(), &record);
}

}  // namespace db
