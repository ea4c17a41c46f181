// Reads and writes whole records, with SQL generated from their fields (base/json/fields.h).
//
// The first field is the primary key "id", which the database generates, unless the record declares GivenKey:
// then that many leading columns are the key, and the caller supplies them. CreatedAt and UpdatedAt are
// ordinary columns, which the caller sets.
#pragma once

#include "base/json/fields.h"
#include "db/handle.h"

namespace db {

// How one member is converted to and from its column.
struct Passage {
  enum class Kind { Integer, Text, Other };

  std::size_t Offset = 0;  // of the member in the record
  Kind MemberKind = Kind::Other;
  void (*ToStored)(const void* member, std::vector<Value>& values) = nullptr;  // borrows a string
  void (*FromStored)(const Row& row, int column, void* member) = nullptr;
};

// The columns and statements of one record type. TableOf builds it once.
struct Table {
  Table(const char* name, std::span<const Field> fields, const void* blank, int givenKey = 0);

  std::string Name;
  std::vector<Field> Columns;  // the fields that are stored
  std::vector<Passage> Passages;  // one for each column
  const void* Blank;  // a default-constructed record, whose values are the columns' defaults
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

// A single row was asked for and doesn't exist. The message is "record not found".
inline constexpr ErrorKind NotFound;

// Returns the value that the field's column holds for the record. A string is borrowed from the record.
Value StoredForm(const Field& field, const void* record);

// The type-erased implementation of the templates below. `record` points to a record of the table's type.
std::string SelectSql(const Table& table, std::string_view rest, std::string_view end = "");

// Like SelectSql, with one more column behind those of the record, as SQL.
std::string SelectSqlWith(const Table& table, const std::string& column, std::string_view rest);

void Read(const Table& table, const Row& row, void* record);
Result<std::int64_t> Insert(Handle& handle, const Table& table, const void* record,
                            const std::string& conflict);
Result<std::int64_t> InsertAll(Handle& handle, const Table& table, std::span<const void* const> records,
                               const std::string& conflict);
Result<std::int64_t> Save(Handle& handle, const Table& table, const void* record);

// Inserts rows of `columns` values each, in batches, and returns how many were written. `into` has the form
// "clients(email, enable) VALUES".
Result<std::int64_t> InsertRows(Handle& handle, const std::string& into, std::size_t columns,
                                std::span<const Value> values, const std::string& conflict);

// Returns the records that `rest`, the SQL after the table's name, selects:
//   Find<ClientRecord>(handle, "WHERE group_name = ? ORDER BY email", name)
template <class Record, class... Args>
Result<std::vector<Record>> Find(Handle& handle, std::string_view rest, const Args&... args) {
  const Table& table = TableOf<Record>();
  std::vector<Record> records;
  TRY(handle.Run(SelectSql(table, rest), std::array<Value, sizeof...(args)>{Borrow(args)...},
                 [&](const Row& row) { Read(table, row, &records.emplace_back()); }));
  return records;
}

// Like Find, but returns only the first record. Fails with NotFound if there is none.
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

// Returns the row's id (1 for a record with a GivenKey), or 0 if the conflict clause skipped the row.
template <class Record>
Result<std::int64_t> Insert(Handle& handle, const Record& record, const std::string& conflict = "") {
  return Insert(handle, TableOf<Record>(), &record, conflict);
}

// Inserts any number of records and returns how many rows were written, or 0 within a transaction on
// PostgreSQL, which isn't waited for (see Send). The conflict clause says what happens to
// rows that exist; with DO UPDATE, no key may occur twice among the records.
//   InsertAll(write, receipts, "ON CONFLICT DO NOTHING")
//   InsertAll(write, links, "ON CONFLICT(client_id, inbound_id) DO UPDATE SET "
//                           "flow_override = excluded.flow_override")
template <class Record>
Result<std::int64_t> InsertAll(Handle& handle, const std::vector<Record>& records,
                               const std::string& conflict = "") {
  std::vector<const void*> pointers;
  pointers.reserve(records.size());
  for (const Record& record : records) pointers.push_back(&record);
  return InsertAll(handle, TableOf<Record>(), pointers, conflict);
}

// Overwrites every column of the row with the record's key. Returns 0 if there is no such row, and within a
// transaction on PostgreSQL, which isn't waited for (see Send); otherwise 1.
template <class Record>
Result<std::int64_t> Save(Handle& handle, const Record& record) {
  return Save(handle, TableOf<Record>(), &record);
}

}  // namespace db
