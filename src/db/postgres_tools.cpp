/*
 * Runs pg_dump and pg_restore, and reads the rows of an archive. A DSN becomes environment
 * variables for pg_dump, which saves the schema that a session with the same DSN uses. For
 * reading, pg_restore turns the archive into a text with COPY blocks: NextTable finds a block,
 * NextRow splits one line of it, and Text, Integer and Real return values by position. So
 * NextTable must come before NextRow, and NextRow before the values.
 */
#include "db/postgres_tools.h"

#include <libpq-fe.h>
#include <re2/re2.h>

#include "base/c_library.h"
#include "base/maps.h"
#include "base/process/child_process.h"
#include "base/text/text.h"
#include "db/database.h"

namespace db {
namespace {

// The release of PostgreSQL whose pg_dump first wrote each version of the archive format.
const std::map<std::string, int> pgDumpArchiveMajors = {{"1.15", 16}, {"1.16", 17}};

constexpr std::string_view newerArchive =
    "This backup was created by a newer pg_dump than the server's pg_restore (version {}) can read; upgrade "
    "the postgresql-client package and retry the import";
constexpr std::string_view archiveOfMajor =
    "This backup was created by pg_dump from PostgreSQL {0} or newer, but the server's pg_restore is version "
    "{1} and cannot read it; run 'tolvi pgclient {0}' on the server (or upgrade the postgresql-client "
    "package to version {0} or newer), then retry the import";

// `Purpose` completes the message of runTool: "to back up a PostgreSQL database".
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
  // Only a missing program gets the advice to install it. Other errors pass unchanged, and so does
  // a program that ran and failed: callers must check `Status` themselves.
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

std::string pgRestoreVersion() {
  static const RE2 dotted(R"((\d+(?:\.\d+)+))");
  std::string version;
  // The version stays empty if the program doesn't run or reports failure. From "pg_restore
  // (PostgreSQL) 16.4" it takes "16.4".
  if (const auto finished = runTool({}, pgRestore, {"--version"}); finished && finished->Status == 0)
    RE2::PartialMatch(finished->Output, dotted, &version);
  return version;
}

// Reads a value of COPY's text format, in which a backslash stands before what would end the value or its
// row.
std::optional<std::string> readValue(std::string_view text) {
  // Null is a bare \N. It must be recognized before the backslashes are resolved, as the text "\N"
  // arrives with two of them.
  if (text == "\\N") return std::nullopt;
  std::string value;
  value.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    // A backslash at the very end has nothing to escape and is kept as it is.
    if (text[i] != '\\' || i + 1 == text.size()) {
      value += text[i];
      continue;
    }
    constexpr std::string_view letters = "bfnrtv", meant = "\b\f\n\r\t\v";
    // The position in `letters` is also that in `meant`: "n" is at 2, where the line feed stands.
    // Any other character stands for itself, so two backslashes become one.
    const std::size_t letter = letters.find(text[++i]);
    value += letter == letters.npos ? text[i] : meant[letter];
  }
  return value;
}

}  // namespace

// Takes both forms of a DSN, URLs and "key=value" pairs; only a URL has a scheme to check. A
// target_session_attrs in the DSN wins over the "read-write" below, because emplace doesn't
// replace an entry.
Result<PgConnection> PgConnEnv(const std::string& dsn) {
  static const RE2 url("([A-Za-z][A-Za-z0-9+.-]*)://");
  const std::string text = Trim(dsn);
  re2::StringPiece rest(text);
  if (std::string scheme; RE2::Consume(&rest, url, &scheme) && scheme != "postgres" && scheme != "postgresql")
    return Fail("unsupported DSN scheme {}", Quoted(scheme));
  const Owned<PQconninfoOption, PQconninfoFree> options(PQconninfoParse(text.c_str(), nullptr));
  if (!options) return Fail("the DSN does not read");

  PgConnection connection{.Environment = {{"PGCONNECT_TIMEOUT", "10"}}};
  // Only what the DSN itself sets has a value here, and options without an environment variable
  // are left out. A connect_timeout in the DSN replaces the 10 seconds above.
  for (const PQconninfoOption* option = options.get(); option->keyword; ++option)
    if (option->val && option->envvar) connection.Environment[option->envvar] = option->val;
  // Among several servers, a standby may lag behind the one to which the panel writes.
  for (const char* hosts : {"PGHOST", "PGHOSTADDR"})
    if (ValueIn(connection.Environment, hosts).value_or("").contains(','))
      connection.Environment.emplace("PGTARGETSESSIONATTRS", "read-write");
  // Without a database in the DSN, the brackets add an empty entry, which the next line refuses.
  connection.Database = connection.Environment["PGDATABASE"];
  if (connection.Database.empty()) return Fail("PostgreSQL DSN is missing a database name");
  return connection;
}

Result<void> DumpPostgres(const Context& context, const std::string& dsn, const std::string& destination) {
  const PgConnection connection = TRY(connectionOf(dsn));
  // `--table` takes a pattern, in which capitals are folded and some characters are special unless
  // quoted. So the server quotes the name: a schema My-Panel is passed as "My-Panel".* with the
  // quotes.
  const std::string schema = TRY(ask(dsn, "quote_ident(current_schema())"));
  const std::vector<std::string> arguments = {
      "--format=custom",          "--no-owner",      "--no-privileges",
      "--table=" + schema + ".*", "--encoding=UTF8", "--dbname",
      connection.Database,        "--file",          destination};
  const Finished finished = TRY(runTool(context, pgDump, arguments, connection.Environment));
  if (finished.Status == 0) return {};
  auto error = Fail("pg_dump failed: {}: {}", finished.Describe(), Trim(finished.Errors));
  // This gives the error the same kind as a missing pg_dump, so callers can treat both alike.
  if (finished.Errors.contains("server version mismatch")) error.value().Kinds.push_back(&CannotDump);
  return error;
}

Result<ArchiveRows> ArchiveRows::Open(const std::string& archive, const std::string& schema) {
  const std::string text = archive + ".rows";
  // Without a database to restore into, pg_restore writes SQL to the file. `--data-only` leaves
  // out the definitions of the tables.
  const Finished finished =
      TRY(runTool({}, pgRestore, {"--data-only", "--schema", schema, "--file", text, archive}));
  if (finished.Status == 0) return ArchiveRows(text);
  // The version is needed only for the message, so pg_restore is asked for it only after a
  // failure.
  return tl::unexpected(PgRestoreReadFailureError(Trim(finished.Errors), pgRestoreVersion()));
}

bool ArchiveRows::NextTable() {
  // COPY public.users (id, username) FROM stdin;
  static const RE2 heading(R"re(COPY .*?(\w+)"? \((.*)\) FROM stdin;)re");
  while (isInTable_) nextLine();
  std::string columns;
  while (std::getline(text_, line_))
    if (RE2::FullMatch(line_, heading, &table_, &columns)) {
      // The list `id, "order"` becomes `id,order` before it is split.
      std::erase_if(columns, [](char c) { return c == ' ' || c == '"'; });  // words of SQL stand in quotes
      columns_ = Split(columns, ',');
      return isInTable_ = true;
    }
  return false;
}

bool ArchiveRows::NextRow() {
  // The end of a table gives false, and so do further calls, without reading into the next table.
  if (!isInTable_ || !nextLine()) return false;
  values_.clear();
  // Splitting at tabs comes first, as a tab inside a value is still written as \t here.
  for (const std::string& value : Split(line_, '\t')) values_.push_back(readValue(value));
  return true;
}

// Both the line "\." and the end of the file end the table. NextTable relies on this to skip rows
// that nobody read, whose text might look like a heading.
bool ArchiveRows::nextLine() { return isInTable_ = std::getline(text_, line_) && line_ != "\\."; }

// Null, a missing column and text that isn't a number all give 0.
std::int64_t ArchiveRows::Integer(int column) const { return ParseInteger(Text(column)).value_or(0); }

double ArchiveRows::Real(int column) const { return ParseNumber<double>(Text(column)).value_or(0); }

// The view points into the current row, so it is valid only until the next call of NextRow. Null
// reads as an empty text.
std::string_view ArchiveRows::Text(int column) const {
  const auto& value = at(column);
  return value ? std::string_view(*value) : "";
}

// A row of a forged archive may be too short.
const std::optional<std::string>& ArchiveRows::at(int column) const {
  static const std::optional<std::string> none;
  // A negative column becomes a huge number in the cast, so it counts as missing too.
  return static_cast<std::size_t>(column) < values_.size() ? values_[column] : none;
}

Error PgRestoreReadFailureError(const std::string& errors, const std::string& version) {
  static const RE2 unsupported(R"(unsupported version \((\d+\.\d+)\) in file header)");
  std::string format;
  // From "unsupported version (1.16) in file header" it takes "1.16", which the table maps to
  // release 17. A format that isn't in the table gets the message without a release to install.
  if (!RE2::PartialMatch(errors, unsupported, &format))
    return Error{fmt::format("pg_restore cannot read this dump file: {}", errors), {}};
  const std::string installed = version.empty() ? "unknown" : version;
  const auto major = pgDumpArchiveMajors.find(format);
  if (major == pgDumpArchiveMajors.end()) return Error{fmt::format(newerArchive, installed), {}};
  return Error{fmt::format(archiveOfMajor, major->second, installed), {}};
}

}  // namespace db
