/*
 * Writes a SQLite database to a new file as a script of SQL statements. DumpSQLite opens the
 * database in a read transaction, and Dump then walks its schema: first the tables with their
 * rows, then the AUTOINCREMENT counters, and last the indexes. The statements pass through `line`,
 * which gathers them in piece_ and writes that out whenever it reaches 1 MiB. The file is
 * committed only after the last piece is written.
 */
#include <cmath>
#include <filesystem>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "db/sqlite_files.h"
#include "db/sqlite_handle.h"

namespace db {
namespace {

constexpr std::size_t pieceSize = 1 << 20;

// Doubles the quote character within the text, as SQL wants it: it's becomes 'it''s'.
std::string inQuotes(std::string_view text, char quote) {
  std::string result(1, quote);
  for (const char c : text) result.append(c == quote ? 2 : 1, c);
  return result + quote;
}

std::string realOf(double value) {
  // SQL has no literal for infinity, but a number too large for a double is read as one.
  if (std::isinf(value)) return value > 0 ? "9e999" : "-9e999";
  // 17 significant digits bring back exactly the same double. 2.0 is printed as "2" and needs the
  // suffix below, while 1e+20 already shows that it is a real.
  std::string text = fmt::format("{:.17g}", value);
  if (text.find_first_of(".e") == text.npos) text += ".0";  // else it would come back as an integer
  return text;
}

std::string literalOf(sqlite3_stmt* row, int column) {
  switch (sqlite3_column_type(row, column)) {
    case SQLITE_NULL: return "NULL";
    case SQLITE_INTEGER: return std::to_string(sqlite3_column_int64(row, column));
    case SQLITE_FLOAT: return realOf(sqlite3_column_double(row, column));
    default: break;
  }
  const bool isText = sqlite3_column_type(row, column) == SQLITE_TEXT;
  const auto* bytes = static_cast<const char*>(sqlite3_column_blob(row, column));
  // SQLite returns a null pointer for a blob without bytes.
  const std::string_view value(bytes ? bytes : "",
                               static_cast<std::size_t>(sqlite3_column_bytes(row, column)));
  // A zero byte would end the script for a reader of C strings, so text that holds one is written
  // in hex: a, zero, b becomes CAST(X'610062' AS TEXT).
  if (isText && value.find('\0') == value.npos) return inQuotes(value, '\'');
  const std::string blob = "X'" + HexEncode(value) + "'";
  return isText ? "CAST(" + blob + " AS TEXT)" : blob;
}

class Dump {
 public:
  Dump(sqlite3* handle, NewFile& file) : handle_(handle), file_(file) {}

  Result<void> Write() {
    // Tables follow in the order of their names, so a row may be inserted before the one it refers
    // to.
    TRY(line("PRAGMA foreign_keys=OFF;"));
    TRY(line("BEGIN TRANSACTION;"));
    TRY(
        forEach("SELECT name, sql FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite\\_%' "
                "ESCAPE '\\' ORDER BY name",
                [&](sqlite3_stmt* table) -> Result<void> {
                  TRY(line(textOf(table, 1) + ";"));
                  return rows(textOf(table, 0));
                }));
    // The table of AUTOINCREMENT counters exists only if some table has needed it. It can't be
    // created by a statement, and the inserts above have already filled it during a replay, so its
    // rows are replaced.
    if (TRY(count("SELECT 1 FROM sqlite_schema WHERE name = 'sqlite_sequence'"))) {
      TRY(line("DELETE FROM \"sqlite_sequence\";"));
      TRY(rows("sqlite_sequence"));
    }
    // Indexes come after the rows, so that inserting needn't maintain them. Those without SQL
    // belong to constraints, and SQLite makes them along with their table.
    TRY(forEach("SELECT sql FROM sqlite_schema WHERE type = 'index' AND sql IS NOT NULL ORDER BY name",
                [&](sqlite3_stmt* index) { return line(textOf(index, 0) + ";"); }));
    TRY(line("COMMIT;"));
    return file_.Write(piece_);
  }

 private:
  using Each = std::function<Result<void>(sqlite3_stmt*)>;

  static std::string textOf(sqlite3_stmt* row, int column) {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(row, column));
    return text ? text : "";
  }

  // Calls `each` for the rows one by one, stops at its first failure, and returns how many rows
  // there were.
  Result<int> forEach(const std::string& sql, const Each& each) {
    const SqliteStatement statement = TRY(PrepareSqlite(handle_, sql));
    int rows = 0;
    int step;
    for (; (step = sqlite3_step(statement.get())) == SQLITE_ROW; ++rows) TRY(each(statement.get()));
    if (step != SQLITE_DONE) return Fail("{}", sqlite3_errmsg(handle_));
    return rows;
  }

  Result<int> count(const std::string& sql) {
    return forEach(sql, [](sqlite3_stmt*) { return Result<void>(); });
  }

  Result<void> rows(const std::string& table) {
    const std::string name = inQuotes(table, '"');
    return forEach("SELECT * FROM " + name, [&](sqlite3_stmt* row) {
      std::string text = "INSERT INTO " + name + " VALUES(";
      for (int column = 0; column < sqlite3_column_count(row); ++column) {
        if (column) text += ',';
        text += literalOf(row, column);
      }
      return line(text + ");");
    });
  }

  Result<void> line(const std::string& text) {
    piece_ += text;
    piece_ += '\n';
    // A statement is never split, so a piece may be longer than the limit by most of a long row.
    if (piece_.size() < pieceSize) return {};
    TRY(file_.Write(piece_));
    piece_.clear();
    return {};
  }

  sqlite3* handle_;
  NewFile& file_;
  std::string piece_;
};

}  // namespace

Result<void> DumpSQLite(const std::string& path, const std::string& destination) {
  std::error_code error;
  if (std::filesystem::exists(destination, error)) return Fail("destination already exists: {}", destination);
  const auto file = TRY(NewFile::Create(destination, 0600));
  const SqliteHandle handle = TRY(OpenSqlite(path, SqliteOrigin::Foreign));
  // A read transaction, so that all tables are dumped from one snapshot.
  if (sqlite3_exec(handle.get(), "BEGIN", nullptr, nullptr, nullptr) != SQLITE_OK)
    return Fail("{}", sqlite3_errmsg(handle.get()));
  // BEGIN alone reads nothing: the snapshot starts with the first SELECT in here and lasts until
  // the handle is closed.
  TRY(Dump(handle.get(), *file).Write());
  return file->Commit();
}

}  // namespace db
