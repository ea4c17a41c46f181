#include "db/expressions.h"

#include "base/json/json.h"
#include "base/text/unicode.h"

namespace db {
namespace {

template <class T>
std::string listOf(const std::vector<T>& values) {
  std::string text = "[";
  for (const T& value : values) {
    if (text.size() > 1) text += ',';
    if constexpr (std::is_integral_v<T>) text += std::to_string(value);
    else AppendJsonString(text, value);
  }
  return text + "]";
}

}  // namespace

std::string GreatestExpr(const Handle& handle, const std::string& a, const std::string& b) {
  if (handle.IsPostgres()) return fmt::format("GREATEST({}::bigint, {}::bigint)", a, b);
  return fmt::format("MAX({}, {})", a, b);
}

std::string WideSumExpr(const Handle& handle, const std::string& a, const std::string& b) {
  // SQLite turns a sum that overflows into a floating-point number; PostgreSQL would fail the query.
  return fmt::format("({1}{0} + {2}{0})", handle.IsPostgres() ? "::float8" : "", a, b);
}

std::string FirstOfKinds(const Handle& handle, const std::string& select, std::int64_t most) {
  // SQLite hands over all rows in a quarter of the time that it would take to count them like this.
  if (!handle.IsPostgres()) return "SELECT kind, name, 1 FROM (" + select + ") AS one ORDER BY id";
  return fmt::format(
      "SELECT kind, name, CASE place WHEN 1 THEN members - LEAST(members, {0}) + 1 ELSE 1 END FROM "
      "(SELECT kind, COUNT(*) AS members, (ARRAY_AGG(name ORDER BY id))[:{0}] AS names FROM ({1}) AS one "
      "WHERE kind <> 0 GROUP BY kind) AS counted CROSS JOIN UNNEST(names) WITH ORDINALITY AS named(name, "
      "place) "
      "ORDER BY kind, place",
      most, select);
}

std::string JoinedExpr(const Handle& handle, const std::string& column) {
  return handle.IsPostgres() ? "STRING_AGG(" + column + "::text, ',')" : "GROUP_CONCAT(" + column + ")";
}

std::string Contains(const Handle& handle, const std::string& column) {
  return fmt::format("{}({}, ?) > 0", handle.IsPostgres() ? "STRPOS" : "INSTR", column);
}

std::string JSONFieldText(const Handle& handle, const std::string& expression, const std::string& member) {
  if (handle.IsPostgres()) return fmt::format("({} ->> '{}')", expression, member);
  // A text among the clients is no JSON, and SQLite may look at it before it leaves it out.
  return fmt::format("CASE WHEN JSON_VALID({0}) THEN JSON_EXTRACT({0}, '$.{1}') END", expression, member);
}

std::string JSONClientsFromInbound(const Handle& handle) {
  if (handle.IsPostgres())
    return "FROM inbounds CROSS JOIN LATERAL jsonb_array_elements("
           "CASE WHEN jsonb_typeof(NULLIF(inbounds.settings, '')::jsonb -> 'clients') = 'array' "
           "THEN inbounds.settings::jsonb -> 'clients' ELSE '[]'::jsonb END) AS client(value)";
  return "FROM inbounds JOIN JSON_EACH("
         "CASE WHEN JSON_VALID(inbounds.settings) THEN "
         "CASE WHEN JSON_TYPE(inbounds.settings, '$.clients') = 'array' "
         "THEN JSON_EXTRACT(inbounds.settings, '$.clients') ELSE '[]' END "
         "ELSE '[]' END) AS client ON client.type = 'object'";
}

// PostgreSQL gets an array, which it looks up in an index. It would join a list, and read all of it for each
// row if it expects only a few rows, as when it looks for disabled clients right after they were disabled.
std::string In(const Handle& handle, const std::string& column) {
  return column + (handle.IsPostgres() ? " = ANY(ARRAY(SELECT json_array_elements_text(?::json)))"
                                       : " IN (SELECT value FROM json_each(?))");
}

std::string InNumbers(const Handle& handle, const std::string& column) {
  return column + (handle.IsPostgres() ? " = ANY(ARRAY(SELECT json_array_elements_text(?::json)::bigint))"
                                       : " IN (SELECT value FROM json_each(?))");
}

std::string InIgnoringCase(const Handle& handle, const std::string& column) {
  return "LOWER(" + column + ")" +
         (handle.IsPostgres() ? " = ANY(ARRAY(SELECT LOWER(json_array_elements_text(?::json))))"
                              : " IN (SELECT LOWER(value) FROM json_each(?))");
}

std::string List(const std::vector<std::string>& values) { return listOf(values); }
std::string List(const std::vector<std::int64_t>& values) { return listOf(values); }

// SQLite can only look up rows of a list that is made once, and whose text counts as such. Otherwise it reads
// the whole list anew for each row that it is joined with.
std::string Given(const Handle& handle, const std::string& text, const std::vector<std::string>& numbers) {
  std::string columns = "CAST(value ->> 0 AS TEXT) AS " + text;
  for (std::size_t i = 0; i < numbers.size(); ++i)
    columns += fmt::format(", CAST(value ->> {} AS BIGINT) AS {}", i + 1, numbers[i]);
  return fmt::format("(WITH list AS MATERIALIZED (SELECT {} FROM {}) SELECT * FROM list) AS given", columns,
                     handle.IsPostgres() ? "jsonb_array_elements(?::jsonb)" : "json_each(?)");
}

std::string ForUpdate(const Handle& handle) { return handle.IsPostgres() ? " FOR UPDATE" : ""; }

Result<void> AdvisoryLock(Handle& transaction, const std::string& name) {
  if (transaction.IsPostgres()) TRY(transaction.Execute("SELECT pg_advisory_xact_lock(hashtext(?))", name));
  return {};
}

Result<void> AdvisoryLock(Handle& transaction, const std::string& name, const std::string& key) {
  if (transaction.IsPostgres())
    TRY(transaction.Execute("SELECT pg_advisory_xact_lock(hashtext(?), hashtext(?))", name, key));
  return {};
}

bool CanStoreText(const Handle& handle, std::string_view text) {
  if (!handle.IsPostgres()) return true;
  for (std::size_t size; !text.empty(); text.remove_prefix(size))
    if (size = CharacterSize(text); !size || text[0] == '\0') return false;
  return true;
}

Result<void> Savepoint(Handle& transaction, const std::function<Result<void>()>& work) {
  TRY(transaction.Execute("SAVEPOINT tolerated"));  // tells what failed before it
  const auto end = [&]() -> Result<void> { return transaction.Execute("RELEASE SAVEPOINT tolerated"); };
  Result<void> done = work();
  if (done) done = end();  // a statement that `work` sent may fail only now
  if (done) return {};
  TRY(transaction.Execute("ROLLBACK TO SAVEPOINT tolerated"));
  TRY(end());
  return done;
}

}  // namespace db
