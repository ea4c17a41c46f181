#include "db/record.h"

namespace db {
namespace {

// Lists and maps are stored as JSON texts; null stands for an absent one.
template <class T>
constexpr bool isPlain =
    std::is_same_v<T, std::int64_t> || std::is_same_v<T, std::string> || std::is_same_v<T, bool> ||
    std::is_same_v<T, double> || std::is_same_v<T, std::optional<std::int64_t>>;

template <class T>
Value storedForm(const T& value) {
  if constexpr (isPlain<T>) return ToValue(value);
  else if constexpr (std::is_same_v<T, RawJson>) return value.Text;
  else return CompactJson(json::value_from(value));
}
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

Value toValue(const Field& field, const void* record) {
  return std::visit([](const auto* value) { return storedForm(*value); }, field.Of(record));
}

template <class T>
void readStored(const Row& row, int column, T& value) {
  if constexpr (isPlain<T>) {
    ReadColumn(row, column, value);
  } else if constexpr (std::is_same_v<T, RawJson>) {
    value.Text = row.Text(column);
  } else {
    const Field field{.Json = "value", .Of = [](const void* member) -> Member {
                        return static_cast<T*>(const_cast<void*>(member));
                      }};
    const std::string_view text = row.Text(column);
    value = T();
    if (!text.empty() && text != "null")
      (void)ReadJson(std::span(&field, 1), fmt::format("{{\"value\":{}}}", text), &value);
  }
}

std::string quoted(std::string text) {
  for (std::size_t at = 0; (at = text.find('\'', at)) != text.npos; at += 2) text.insert(at, 1, '\'');
  return "'" + text + "'";
}

// The column's type and default, as both engines read them.
std::string declare(const Field& field, const void* blank) {
  constexpr const char* types[] = {"BIGINT", "TEXT", "BOOLEAN", "DOUBLE PRECISION", "BIGINT"};
  const Member member = field.Of(blank);
  if (std::holds_alternative<std::optional<std::int64_t>*>(member)) return "BIGINT";
  const std::string type = member.index() < std::size(types) ? types[member.index()] : "TEXT";
  const Value value = toValue(field, blank);
  std::string text;
  if (auto* number = std::get_if<std::int64_t>(&value)) text = std::to_string(*number);
  else if (auto* real = std::get_if<double>(&value)) text = fmt::format("{}", *real);
  else if (auto* stored = std::get_if<std::string>(&value)) text = *stored;
  return fmt::format("{} NOT NULL DEFAULT {}", type, quoted(std::move(text)));
}

std::vector<Field> columnsOf(const Table& table) {
  std::vector<Field> columns;
  for (const Field& field : table.Fields)
    if (field.Column) columns.push_back(field);
  return columns;
}

std::string columnNames(std::span<const Field> columns) {
  std::string names;
  for (const Field& field : columns) names += fmt::format("{}{}", names.empty() ? "" : ", ", field.Column);
  return names;
}

std::string marks(std::size_t count) {
  std::string marks;
  for (std::size_t i = 0; i < count; ++i) marks += i ? ", ?" : "?";
  return marks;
}

}  // namespace

Result<void> CreateTable(Handle& handle, const Table& table) {
  const std::vector<Field> columns = columnsOf(table);
  std::string sql = table.GivenKey        ? ""
                    : handle.IsPostgres() ? "id BIGSERIAL PRIMARY KEY"
                                          : "id INTEGER PRIMARY KEY AUTOINCREMENT";
  for (const Field& field : std::span(columns).subspan(table.GivenKey ? 0 : 1))
    sql += fmt::format("{}{} {}", sql.empty() ? "" : ", ", field.Column, declare(field, table.Blank));
  if (table.GivenKey)
    sql += fmt::format(", PRIMARY KEY({})",
                       columnNames(std::span(columns).first(static_cast<std::size_t>(table.GivenKey))));
  TRY(handle.Execute(fmt::format("CREATE TABLE IF NOT EXISTS {}({})", table.Name, sql)));
  for (const Field& field : columns) {
    if (field.Indexed == Index::None) continue;
    TRY(handle.Execute(fmt::format("CREATE {} INDEX IF NOT EXISTS idx_{}_{} ON {}({})",
                                   field.Indexed == Index::Unique ? "UNIQUE" : "", table.Name, field.Column,
                                   table.Name, field.Column)));
  }
  return {};
}

std::string SelectSql(const Table& table) {
  return fmt::format("SELECT {} FROM {} ", columnNames(columnsOf(table)), table.Name);
}

void Read(const Table& table, const Row& row, void* record) {
  int column = 0;
  for (const Field& field : table.Fields)
    if (field.Column) std::visit([&](auto* member) { readStored(row, column++, *member); }, field.Of(record));
}

Result<std::int64_t> Insert(Handle& handle, const Table& table, const void* record) {
  const std::vector<Field> all = columnsOf(table);
  const auto columns = std::span(all).subspan(table.GivenKey ? 0 : 1);
  std::vector<Value> values;
  for (const Field& field : columns) values.push_back(toValue(field, record));
  const std::string sql =
      fmt::format("INSERT INTO {}({}) VALUES({})", table.Name, columnNames(columns), marks(values.size()));
  if (table.GivenKey) return handle.Run(sql, values, [](const Row&) {});
  std::int64_t id = 0;
  TRY(handle.Run(sql + " RETURNING id", values, [&](const Row& row) { id = row.Integer(0); }));
  return id;
}

Result<void> InsertAll(Handle& handle, const Table& table, std::span<const void* const> records) {
  for (const void* record : records) TRY(Insert(handle, table, record));
  return {};
}

Result<std::int64_t> Save(Handle& handle, const Table& table, const void* record) {
  const std::vector<Field> columns = columnsOf(table);
  const auto keys = static_cast<std::size_t>(std::max(table.GivenKey, 1));
  std::string changes;
  std::string condition;
  std::vector<Value> values;
  for (const Field& field : std::span(columns).subspan(keys)) {
    changes += fmt::format("{}{} = ?", changes.empty() ? "" : ", ", field.Column);
    values.push_back(toValue(field, record));
  }
  for (const Field& field : std::span(columns).first(keys)) {
    condition += fmt::format("{}{} = ?", condition.empty() ? "" : " AND ", field.Column);
    values.push_back(toValue(field, record));
  }
  return handle.Run(fmt::format("UPDATE {} SET {} WHERE {}", table.Name, changes, condition), values,
                    [](const Row&) {});
}

}  // namespace db
