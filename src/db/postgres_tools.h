// Archives of the schema that holds the panel's tables, made by pg_dump and read by pg_restore from the
// search path. The database may hold others, which the panel can't even read.
//
// pg_dump gets the connection through its environment, never on its command line. Error messages contain no
// part of the DSN.
#pragma once

#include <fstream>
#include <map>
#include <optional>

#include "base/threads/context.h"
#include "db/handle.h"

namespace db {

struct PgConnection {
  std::map<std::string, std::string> Environment;  // PGHOST, PGPASSWORD and so on, as far as the DSN has them
  std::string Database;
};

// Returns what leads the programs to the database that db::Postgres opens for this DSN.
Result<PgConnection> PgConnEnv(const std::string& dsn);

// There is no pg_dump here, or it is older than the server.
inline constexpr ErrorKind CannotDump;

// Writes an archive in the custom format to the file `destination`.
Result<void> DumpPostgres(const Context& context, const std::string& dsn, const std::string& destination);

// The rows of an archive, table by table. Nothing else of it is read, and none of it is run: a stranger's
// archive may hold triggers, functions, and commands for the server's machine.
//
//   ArchiveRows rows = TRY(ArchiveRows::Open(archive, "public"));
//   while (rows.NextTable())
//     while (rows.NextRow()) fmt::print("{} {}\n", rows.Table(), rows.Text(0));
class ArchiveRows final : public Row {
 public:
  // Takes the tables of one schema. Writes their rows to a file beside the archive, which the caller removes.
  // Fails if the archive is damaged or too new for pg_restore.
  static Result<ArchiveRows> Open(const std::string& archive, const std::string& schema);

  // Goes on to the next table, skipping the rest of this one. Returns false after the last.
  bool NextTable();
  const std::string& Table() const { return table_; }
  const std::vector<std::string>& Columns() const { return columns_; }

  // Goes on to the table's next row. Returns false after the last.
  bool NextRow();
  bool IsNull(int column) const override { return !at(column); }
  std::int64_t Integer(int column) const override;
  double Real(int column) const override;
  std::string_view Text(int column) const override;

 private:
  explicit ArchiveRows(const std::string& text) : text_(text) {}
  bool nextLine();
  const std::optional<std::string>& at(int column) const;

  std::ifstream text_;  // as pg_restore prints it
  std::string line_;
  std::string table_;
  std::vector<std::string> columns_;
  std::vector<std::optional<std::string>> values_;
  bool isInTable_ = false;  // and more of its rows may follow
};

// Explains why the pg_restore of `version`, which may be "", printed `errors` for an archive.
Error PgRestoreReadFailureError(const std::string& errors, const std::string& version);

}  // namespace db
