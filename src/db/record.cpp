#include "db/record.h"

namespace db {
namespace {

// Lists and maps are stored as JSON texts; null stands for an absent one. Texts are only borrowed: the record
// outlives the statement.
template <class T>
Value storedForm(const T& value) {
  return ToValue(value);
}
Value storedForm(const std::string& text) { return &text; }
Value storedForm(const RawJson& value) { return &value.Text; }
template <class T>
Value storedForm(const std::vector<T>& list) {
  return list.empty() ? std::string("null") : CompactJson(json::value_from(list));
}
Value storedForm(const std::optional<std::vector<std::int64_t>>& list) {
  return list ? CompactJson(json::value_from(*list)) : std::string("null");
}
Value storedForm(const std::map<std::int64_t, double>& map) {
  if (map.empty()) return std::string("null");
  json::object object;
  for (const auto& [key, value] : map) object[std::to_string(key)] = value;
  return CompactJson(object);
}

void append(std::vector<Value>& values, std::span<const Field> columns, const void* record) {
  for (const Field& field : columns) values.push_back(StoredForm(field, record));
}

void readStored(const Row& row, int column, std::int64_t& value) { value = row.Integer(column); }
void readStored(const Row& row, int column, double& value) { value = row.Real(column); }
void readStored(const Row& row, int column, std::string& value) { value = row.Text(column); }
void readStored(const Row& row, int column, RawJson& value) { value.Text = row.Text(column); }
void readStored(const Row& row, int column, bool& value) {
  if (!row.IsNull(column)) value = row.Integer(column);  // else the default
}
void readStored(const Row& row, int column, std::optional<std::int64_t>& value) {
  ReadColumn(row, column, value);
}
template <class T>
void readStored(const Row& row, int column, T& list) {
  static constexpr Field field = {.Json = "value", .Of = [](const void* member) -> Member {
                                    return static_cast<T*>(const_cast<void*>(member));
                                  }};
  const std::string_view text = row.Text(column);
  list = T();
  if (!text.empty() && text != "null")
    (void)ReadJson(std::span(&field, 1), fmt::format("{{\"value\":{}}}", text), &list);
}

std::string join(std::span<const Field> columns, std::string_view form, std::string_view separator) {
  std::string text;
  for (const Field& field : columns) {
    if (!text.empty()) text += separator;
    text += fmt::format(fmt::runtime(form), field.Column);
  }
  return text;
}

// "(?, ?), (?, ?)"
std::string marks(std::size_t columns, std::size_t rows) {
  std::string row = "(";
  for (std::size_t i = 0; i < columns; ++i) row += i ? ", ?" : "?";
  row += ")";
  std::string text;
  text.reserve(rows * (row.size() + 2));
  for (std::size_t i = 0; i < rows; ++i) {
    if (i) text += ", ";
    text += row;
  }
  return text;
}

std::span<const Field> inserted(const Table& table) {
  return std::span(table.Columns).subspan(table.GivenKey ? 0 : 1);
}

}  // namespace

Value StoredForm(const Field& field, const void* record) {
  return std::visit([](const auto* value) { return storedForm(*value); }, field.Of(record));
}

Table::Table(const char* name, std::span<const Field> fields, const void* blank, int givenKey)
    : Name(name), Blank(blank), GivenKey(givenKey) {
  std::ranges::copy_if(fields, std::back_inserter(Columns), [](const Field& field) { return field.Column; });
  const auto keys = static_cast<std::size_t>(std::max(givenKey, 1));
  const std::span all(Columns);
  Select = fmt::format("SELECT {} FROM {} ", join(all, "{}", ", "), name);
  Insert = fmt::format("{}({}) VALUES", name, join(inserted(*this), "{}", ", "));
  Update = fmt::format("UPDATE {} SET {} WHERE {}", name, join(all.subspan(keys), "{} = ?", ", "),
                       join(all.first(keys), "{} = ?", " AND "));
}

void Read(const Table& table, const Row& row, void* record) {
  int column = 0;
  for (const Field& field : table.Columns)
    std::visit([&](auto* member) { readStored(row, column++, *member); }, field.Of(record));
}

Result<std::int64_t> Insert(Handle& handle, const Table& table, const void* record,
                            const std::string& conflict) {
  const auto columns = inserted(table);
  std::vector<Value> values;
  values.reserve(columns.size());
  append(values, columns, record);
  std::string sql = fmt::format("INSERT INTO {} {} {}", table.Insert, marks(columns.size(), 1), conflict);
  if (table.GivenKey) return handle.Run(sql, values, [](const Row&) {});
  std::int64_t id = 0;
  TRY(handle.Run(sql + " RETURNING id", values, [&](const Row& row) { id = row.Integer(0); }));
  return id;
}

Result<std::int64_t> InsertAll(Handle& handle, const Table& table, std::span<const void* const> records,
                               const std::string& conflict) {
  const auto columns = inserted(table);
  std::int64_t written = 0;
  std::vector<Value> values;
  while (!records.empty()) {
    const std::size_t count = std::min<std::size_t>(records.size(), 200);
    values.clear();
    values.reserve(count * columns.size());
    for (const void* record : records.first(count)) append(values, columns, record);
    written += TRY(InsertRows(handle, table.Insert, columns.size(), values, conflict));
    records = records.subspan(count);
  }
  return written;
}

// Few sizes of statements, so that each connection keeps few of them prepared.
Result<std::int64_t> InsertRows(Handle& handle, const std::string& into, std::size_t columns,
                                std::span<const Value> values, const std::string& conflict) {
  std::int64_t written = 0;
  for (const std::size_t rows : {200, 20, 1}) {
    if (values.size() < rows * columns) continue;
    const std::string sql = fmt::format("INSERT INTO {} {} {}", into, marks(columns, rows), conflict);
    while (values.size() >= rows * columns) {
      written += TRY(handle.Run(sql, values.first(rows * columns), [](const Row&) {}));
      values = values.subspan(rows * columns);
    }
  }
  return written;
}

Result<std::int64_t> Save(Handle& handle, const Table& table, const void* record) {
  const auto keys = static_cast<std::size_t>(std::max(table.GivenKey, 1));
  std::vector<Value> values;
  values.reserve(table.Columns.size());
  append(values, std::span(table.Columns).subspan(keys), record);
  append(values, std::span(table.Columns).first(keys), record);
  return handle.Run(table.Update, values, [](const Row&) {});
}

}  // namespace db
