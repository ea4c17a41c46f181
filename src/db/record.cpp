#include "db/record.h"

#include "db/kept_texts.h"

namespace db {
namespace {

// Lists and maps are stored as JSON text, an absent one as null. Strings are only borrowed, because the
// record outlives the statement.
std::int64_t storedForm(std::int64_t value) { return value; }
std::int64_t storedForm(bool value) { return value; }
double storedForm(double value) { return value; }
Value storedForm(const std::optional<std::int64_t>& value) { return ToValue(value); }
const std::string* storedForm(const std::string& text) { return &text; }
const std::string* storedForm(const RawJson& value) { return &value.Text; }
template <class T>
std::string storedForm(const std::vector<T>& list) {
  return list.empty() ? "null" : CompactJson(json::value_from(list));
}
std::string storedForm(const std::optional<std::vector<std::int64_t>>& list) {
  return list ? CompactJson(json::value_from(*list)) : "null";
}
std::string storedForm(const std::map<std::int64_t, double>& map) {
  if (map.empty()) return "null";
  json::object object;
  for (const auto& [key, value] : map) object[std::to_string(key)] = value;
  return CompactJson(object);
}

void readStored(const Row& row, int column, std::int64_t& value) { value = row.Integer(column); }
void readStored(const Row& row, int column, double& value) { value = row.Real(column); }
void readStored(const Row& row, int column, std::string& value) { value = row.Text(column); }
void readStored(const Row& row, int column, RawJson& value) { value.Text = row.Text(column); }
void readStored(const Row& row, int column, bool& value) {
  if (row.Integer(column)) value = true;
  else if (value && !row.IsNull(column)) value = false;  // null keeps the default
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

template <class T>
constexpr Passage::Kind kindOf = std::is_same_v<T, std::int64_t>  ? Passage::Kind::Integer
                                 : std::is_same_v<T, std::string> ? Passage::Kind::Text
                                                                  : Passage::Kind::Other;

Passage passageOf(const Field& field, const void* blank) {
  return std::visit(
      [&]<class T>(const T* member) {
        return Passage{.Offset = static_cast<std::size_t>(reinterpret_cast<const char*>(member) -
                                                          static_cast<const char*>(blank)),
                       .MemberKind = kindOf<T>,
                       .ToStored =
                           [](const void* value, std::vector<Value>& values) {
                             values.emplace_back(storedForm(*static_cast<const T*>(value)));
                           },
                       .FromStored = [](const Row& row, int column,
                                        void* value) { readStored(row, column, *static_cast<T*>(value)); }};
      },
      field.Of(blank));
}

void append(std::vector<Value>& values, std::span<const Passage> passages, const void* record) {
  for (const Passage& passage : passages)
    passage.ToStored(static_cast<const char*>(record) + passage.Offset, values);
}

void appendJson(std::string& text, const Value& value) {
  if (const std::string* string = TextOf(value)) AppendJsonString(text, *string);
  else if (const auto* number = std::get_if<std::int64_t>(&value)) text += std::to_string(*number);
  else if (const auto* real = std::get_if<double>(&value)) text += fmt::format("{}", *real);
  else text += "null";
}

const char* typeOf(const Member& member) {
  if (std::holds_alternative<std::int64_t*>(member)) return "BIGINT";
  if (std::holds_alternative<std::optional<std::int64_t>*>(member)) return "BIGINT";
  if (std::holds_alternative<bool*>(member)) return "BOOLEAN";
  if (std::holds_alternative<double*>(member)) return "DOUBLE PRECISION";
  return "TEXT";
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

// The columns of an INSERT: all but an id that the database generates.
template <class T>
std::span<const T> inserted(const Table& table, const std::vector<T>& columns) {
  return std::span(columns).subspan(table.GivenKey ? 0 : 1);
}

}  // namespace

Value StoredForm(const Field& field, const void* record) {
  return std::visit([](const auto* value) { return Value(storedForm(*value)); }, field.Of(record));
}

Table::Table(const char* name, std::span<const Field> fields, const void* blank, int givenKey)
    : Name(name), Blank(blank), GivenKey(givenKey) {
  std::ranges::copy_if(fields, std::back_inserter(Columns), [](const Field& field) { return field.Column; });
  for (const Field& field : Columns) Passages.push_back(passageOf(field, blank));
  const auto keys = static_cast<std::size_t>(std::max(givenKey, 1));
  const std::span all(Columns);
  std::string selected;
  for (const Field& field : all)
    selected += (selected.empty() ? "" : ", ") +
                (IsLongText(name, field.Column) ? ReadLongText(field.Column) : std::string(field.Column));
  Select = fmt::format("SELECT {} FROM {} ", selected, name);
  Insert = fmt::format("{}({}) VALUES", name, join(inserted(*this, Columns), "{}", ", "));
  InsertOne = fmt::format("INSERT INTO {} {} ", Insert, marks(inserted(*this, Columns).size(), 1));
  std::string assigned;
  for (const Field& field : all.subspan(keys))
    assigned += fmt::format("{}{} = {}", assigned.empty() ? "" : ", ", field.Column,
                            IsLongText(name, field.Column) ? NewLongText : "?");
  Update = fmt::format("UPDATE {} SET {} WHERE {}", name, assigned, join(all.first(keys), "{} = ?", " AND "));
}

std::string SelectSql(const Table& table, std::string_view rest, std::string_view end) {
  std::string sql;
  sql.reserve(table.Select.size() + rest.size() + end.size());
  return sql.append(table.Select).append(rest).append(end);
}

std::string SelectSqlWith(const Table& table, const std::string& column, std::string_view rest) {
  const std::string from = " FROM " + table.Name + " ";
  return fmt::format("{}, {}{}{}",
                     std::string_view(table.Select).substr(0, table.Select.size() - from.size()), column,
                     from, rest);
}

void Read(const Table& table, const Row& row, void* record) {
  int column = 0;
  for (const Passage& passage : table.Passages) {
    void* member = static_cast<char*>(record) + passage.Offset;
    // Most columns are integers or texts; saving their indirect call saves a tenth of the time.
    switch (passage.MemberKind) {
      case Passage::Kind::Integer: *static_cast<std::int64_t*>(member) = row.Integer(column); break;
      case Passage::Kind::Text: *static_cast<std::string*>(member) = row.Text(column); break;
      case Passage::Kind::Other: passage.FromStored(row, column, member); break;
    }
    ++column;
  }
}

Result<std::int64_t> Insert(Handle& handle, const Table& table, const void* record,
                            const std::string& conflict) {
  const auto columns = inserted(table, table.Passages);
  std::vector<Value> values;
  values.reserve(columns.size());
  append(values, columns, record);
  if (table.GivenKey) return handle.Run(table.InsertOne + conflict, values, [](const Row&) {});
  if (conflict.empty()) return handle.InsertRow(table.InsertOne, values);
  std::int64_t id = 0;
  TRY(handle.Run(table.InsertOne + conflict + " RETURNING id", values,
                 [&](const Row& row) { id = row.Integer(0); }));
  return id;
}

namespace {

// One statement for any number of rows, for which PostgreSQL takes the values as JSON.
Result<std::int64_t> insertAsJson(Handle& handle, const Table& table, std::span<const void* const> records,
                                  const std::string& conflict) {
  std::string columns;
  for (int place = 0; const Field& field : inserted(table, table.Columns))
    columns += fmt::format("{}CAST(value ->> {} AS {})", columns.empty() ? "" : ", ", place++,
                           typeOf(field.Of(table.Blank)));
  std::string into = table.Insert;
  into.resize(into.size() - std::string_view("VALUES").size());
  const std::string sql =
      fmt::format("INSERT INTO {}SELECT {} FROM jsonb_array_elements(?::jsonb) {}", into, columns, conflict);
  std::string rows = "[";
  std::vector<Value> values;
  for (const void* record : records) {
    values.clear();
    append(values, inserted(table, table.Passages), record);
    rows += rows.size() > 1 ? ",[" : "[";
    for (const Value& value : values) {
      if (!rows.ends_with('[')) rows += ',';
      appendJson(rows, value);
    }
    rows += ']';
  }
  rows += ']';
  return handle.Run(sql, std::array{Value(&rows)}, nullptr);
}

// Has PostgreSQL look at a table that is twice as large as when it last did. By itself it does so once a
// minute, and until then it compares all of thousands of new rows with each other, as if they were a few.
Result<void> analyzeIfGrown(Handle& handle, const std::string& table) {
  return Send(handle, fmt::format("DO 'BEGIN IF (SELECT pg_relation_size(oid) > 65536 + 2 * 8192 * "
                                  "relpages::bigint FROM pg_class WHERE oid = ''{0}''::regclass) "
                                  "THEN ANALYZE (SKIP_LOCKED) {0}; END IF; END'",
                                  table));
}

}  // namespace

Result<std::int64_t> InsertAll(Handle& handle, const Table& table, std::span<const void* const> records,
                               const std::string& conflict) {
  constexpr std::size_t mostAtOnce = 5000;
  if (handle.IsPostgres()) {
    const bool areMany = records.size() >= 500;
    std::int64_t written = 0;
    for (; !records.empty(); records = records.subspan(std::min(records.size(), mostAtOnce)))
      written +=
          TRY(insertAsJson(handle, table, records.first(std::min(records.size(), mostAtOnce)), conflict));
    if (areMany) TRY(analyzeIfGrown(handle, table.Name));
    return written;
  }
  const auto columns = inserted(table, table.Passages);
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

// Uses only a few batch sizes, so that each connection has few statements to keep prepared.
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
  append(values, std::span(table.Passages).subspan(keys), record);
  append(values, std::span(table.Passages).first(keys), record);
  return handle.Run(table.Update, values, nullptr);
}

}  // namespace db
