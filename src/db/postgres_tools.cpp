#include "db/postgres_tools.h"

#include <libpq-fe.h>
#include <re2/re2.h>

#include "base/c_library.h"
#include "base/process/child_process.h"
#include "base/text/text.h"
#include "db/database.h"

namespace db {
namespace {

// The panel stands still meanwhile, and another program may hold a lock for ever.
constexpr std::chrono::minutes longestRestore(10);

// The release of PostgreSQL whose pg_dump first wrote each version of the archive format.
const std::map<std::string, int> pgDumpArchiveMajors = {{"1.15", 16}, {"1.16", 17}};

constexpr std::string_view newerArchive =
    "This backup was created by a newer pg_dump than the server's pg_restore (version {}) can read; upgrade "
    "the postgresql-client package and retry the import";
constexpr std::string_view archiveOfMajor =
    "This backup was created by pg_dump from PostgreSQL {0} or newer, but the server's pg_restore is version "
    "{1} and cannot read it; run 'tolvi pgclient {0}' on the server (or upgrade the postgresql-client "
    "package to version {0} or newer), then retry the import";

struct Tool {
  const char* Program;
  const char* Purpose;
};
constexpr Tool pgDump{"pg_dump", "back up"};
constexpr Tool pgRestore{"pg_restore", "restore"};

Result<Finished> runTool(const Context& context, const Tool& tool, std::vector<std::string> arguments,
                         std::map<std::string, std::string> environment = {}) {
  environment["LC_ALL"] = "C";  // messages are matched in English
  auto finished = RunCommand(
      context,
      {.Program = tool.Program, .Arguments = std::move(arguments), .Environment = std::move(environment)});
  if (finished || !finished.error().Text.ends_with("not found in PATH")) return finished;
  return FailAs(
      CannotDump,
      "{} not found on the server; install the postgresql-client package to {} a PostgreSQL database",
      tool.Program, tool.Purpose);
}

Result<PgConnection> connectionOf(const std::string& dsn) {
  return Wrap(PgConnEnv(dsn), "invalid PostgreSQL DSN");
}

// Asks for a text of the session that the panel has with this DSN.
Result<std::string> ask(const std::string& dsn, const std::string& expression) {
  const auto connection = TRY(Postgres(dsn).Open());
  return TRY(connection->Query<std::string>("SELECT " + expression)).at(0);
}

// The server's details of an error quote the failing row, which may hold secrets.
std::string withoutRows(std::string_view errors) {
  return Trim(errors.substr(0, std::min(errors.find("\nDETAIL:"), errors.find("\nCONTEXT:"))));
}

std::string pgRestoreVersion() {
  static const RE2 dotted(R"((\d+(?:\.\d+)+))");
  std::string version;
  if (const auto finished = runTool({}, pgRestore, {"--version"}); finished && finished->Status == 0)
    RE2::PartialMatch(finished->Output, dotted, &version);
  return version;
}

// Runs pg_restore without a database, and returns its output.
Result<std::string> readArchive(const char* option, const std::string& archive) {
  Finished finished = TRY(runTool({}, pgRestore, {option, archive}));
  if (finished.Status == 0) return std::move(finished.Output);
  return tl::unexpected(PgRestoreReadFailureError(Trim(finished.Errors), pgRestoreVersion()));
}

}  // namespace

Result<PgConnection> PgConnEnv(const std::string& dsn) {
  static const RE2 url("([A-Za-z][A-Za-z0-9+.-]*)://");
  const std::string text = Trim(dsn);
  re2::StringPiece rest(text);
  if (std::string scheme; RE2::Consume(&rest, url, &scheme) && scheme != "postgres" && scheme != "postgresql")
    return Fail("unsupported DSN scheme {}", Quoted(scheme));
  const Owned<PQconninfoOption, PQconninfoFree> options(PQconninfoParse(text.c_str(), nullptr));
  if (!options) return Fail("the DSN does not read");

  PgConnection connection{.Environment = {{"PGCONNECT_TIMEOUT", "10"}}};
  for (const PQconninfoOption* option = options.get(); option->keyword; ++option)
    if (option->val && option->envvar) connection.Environment[option->envvar] = option->val;
  connection.Database = connection.Environment["PGDATABASE"];
  if (connection.Database.empty()) return Fail("PostgreSQL DSN is missing a database name");
  return connection;
}

Result<void> DumpPostgres(const Context& context, const std::string& dsn, const std::string& destination) {
  const PgConnection connection = TRY(connectionOf(dsn));
  const std::string schema = TRY(ask(dsn, "quote_ident(current_schema())"));
  const std::vector<std::string> arguments = {
      "--format=custom", "--no-owner",        "--no-privileges", "--table=" + schema + ".*",
      "--dbname",        connection.Database, "--file",          destination};
  const Finished finished = TRY(runTool(context, pgDump, arguments, connection.Environment));
  if (finished.Status == 0) return {};
  auto error = Fail("pg_dump failed: {}: {}", finished.Describe(), Trim(finished.Errors));
  if (finished.Errors.contains("server version mismatch")) error.value().Kinds.push_back(&CannotDump);
  return error;
}

Result<std::set<std::string>> InspectPostgresArchive(Handle& database, const std::string& archive) {
  const std::string contents = TRY(readArchive("--list", archive));
  TRY(readArchive("--file=/dev/null", archive));  // a file that was cut off still has its list of contents

  // A line of the list: "3412; 0 16390 TABLE DATA public users owner"
  const std::string schema = TRY(database.Query<std::string>("SELECT current_schema()")).at(0);
  const RE2 tableData(R"(\d+; \d+ \d+ TABLE DATA )" + RE2::QuoteMeta(schema) + R"( (\S+).*)");
  std::set<std::string> tables;
  for (const std::string& line : Split(contents, '\n'))
    if (std::string table; RE2::FullMatch(line, tableData, &table)) tables.insert(table);
  return tables;
}

Result<void> RestorePostgres(const std::string& dsn, const std::string& archive) {
  const PgConnection connection = TRY(connectionOf(dsn));
  const std::string schema = TRY(ask(dsn, "current_schema()"));
  const std::vector<std::string> arguments = {
      "--clean",  "--if-exists", "--no-owner", "--no-privileges",   "--single-transaction",
      "--schema", schema,        "--dbname",   connection.Database, archive};
  const Context patience = Context().WithTimeout(longestRestore);
  const Finished finished = TRY(runTool(patience, pgRestore, arguments, connection.Environment));
  if (finished.Status == 0) return {};
  return Fail("pg_restore failed (database left unchanged): {}: {}", finished.Describe(),
              withoutRows(finished.Errors));
}

Error PgRestoreReadFailureError(const std::string& errors, const std::string& version) {
  static const RE2 unsupported(R"(unsupported version \((\d+\.\d+)\) in file header)");
  std::string format;
  if (!RE2::PartialMatch(errors, unsupported, &format))
    return Error{fmt::format("pg_restore cannot read this dump file: {}", errors), {}};
  const std::string installed = version.empty() ? "unknown" : version;
  const auto major = pgDumpArchiveMajors.find(format);
  if (major == pgDumpArchiveMajors.end()) return Error{fmt::format(newerArchive, installed), {}};
  return Error{fmt::format(archiveOfMajor, major->second, installed), {}};
}

}  // namespace db
