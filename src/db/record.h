// SQL made of a record's fields (base/fields.h). The first field is the key "id", which the database gives,
// unless the record has a GivenKey: the number of leading columns that are its key then.
//
// CreatedAt and UpdatedAt are ordinary columns: whoever writes a row sets them.
#pragma once

#include "base/fields.h"
#include "db/handle.h"

namespace db {

// The way of one member into its column and back.
struct Passage {
  std::size_t Offset = 0;  // in the record
  bool IsInteger = false;
  void (*ToStored)(const void* member, std::vector<Value>& values) = nullptr;  // borrows its text
  void (*FromStored)(const Row& row, int column, void* member) = nullptr;
};

// What is the same for all records of a type, made once.
struct Table {
  Table(const char* name, std::span<const Field> fields, const void* blank, int givenKey = 0);

  std::string Name;
  std::vector<Field> Columns;  // the fields that are stored
  std::vector<Passage> Passages;  // one for each column
  const void* Blank;  // a new record: its values are the columns' defaults
  int GivenKey;

  std::string Select;  // "SELECT id, email FROM clients "
  std::string Insert;  // "clients(email) VALUES"
  std::string InsertOne;  // "INSERT INTO clients(email) VALUES (?) "
  std::string Update;  // "UPDATE clients SET email = ? WHERE id = ?"
};

template <class Record>
const Table& TableOf() {
  static const Record blank;
  static const Table table = [] {
    if constexpr (requires { Record::GivenKey; })
      return Table(Record::Table, Record::Fields(), &blank, Record::GivenKey);
    else return Table(Record::Table, Record::Fields(), &blank);
  }();
  return table;
}

inline constexpr ErrorKind NotFound;  // "record not found"

// What a column holds for a record; borrows its text.
Value StoredForm(const Field& field, const void* record);

// The same as the templates below, for any record.
std::string SelectSql(const Table& table, std::string_view rest, std::string_view end = "");
void Read(const Table& table, const Row& row, void* record);
Result<std::int64_t> Insert(Handle& handle, const Table& table, const void* record,
                            const std::string& conflict);
Result<std::int64_t> InsertAll(Handle& handle, const Table& table, std::span<const void* const> records,
                               const std::string& conflict);
Result<std::int64_t> Save(Handle& handle, const Table& table, const void* record);

// Rows of so many columns each, with few statements: into is "clients(email, enable) VALUES".
Result<std::int64_t> InsertRows(Handle& handle, const std::string& into, std::size_t columns,
                                std::span<const Value> values, const std::string& conflict);

// Find<ClientRecord>(handle, "WHERE group_name = ? ORDER BY email", name)
template <class Record, class... Args>
Result<std::vector<Record>> Find(Handle& handle, std::string_view rest, const Args&... args) {
  const Table& table = TableOf<Record>();
  std::vector<Record> records;
  TRY(handle.Run(SelectSql(table, rest), std::array<Value, sizeof...(args)>{Borrow(args)...},
                 [&](const Row& row) { Read(table, row, &records.emplace_back()); }));
  return records;
}

// The first of them, or NotFound.
template <class Record, class... Args>
Result<Record> First(Handle& handle, std::string_view rest, const Args&... args) {
  Result<Record> record(tl::in_place);
  bool found = false;
  const auto read = [&](const Row& row) {
    Read(TableOf<Record>(), row, &*record);
    found = true;
  };
  const auto run = handle.Run(SelectSql(TableOf<Record>(), rest, " LIMIT 1"),
                              std::array<Value, sizeof...(args)>{Borrow(args)...}, read);
  if (!run) record = tl::unexpected(run.error());
  else if (!found) record = FailAs(NotFound, "record not found");
  return record;
}

// Answers the row's id, or 0 when a conflict clause kept the row out.
template <class Record>
Result<std::int64_t> Insert(Handle& handle, const Record& record, const std::string& conflict = "") {
  return Insert(handle, TableOf<Record>(), &record, conflict);
}

// Many rows with few statements; answers how many were written. A conflict clause tells what happens to rows
// that exist already:
//   InsertAll(write, receipts, "ON CONFLICT DO NOTHING")
//   InsertAll(write, links, "ON CONFLICT(client_id, inbound_id) DO UPDATE SET "
//                           "flow_override = excluded.flow_override")  // no key twice among the records
template <class Record>
Result<std::int64_t> InsertAll(Handle& handle, const std::vector<Record>& records,
                               const std::string& conflict = "") {
  std::vector<const void*> pointers;
  pointers.reserve(records.size());
  for (const Record& record : records) pointers.push_back(&record);
  return InsertAll(handle, TableOf<Record>(), pointers, conflict);
}

// Writes every column of the row with the record's key; answers the number of changed rows.
template <class Record>
Result<std::int64_t> Save(Handle& handle, const Record& record) {
  return Save(handle, TableOf<Record>(), &record);
}

}  // namespace db
