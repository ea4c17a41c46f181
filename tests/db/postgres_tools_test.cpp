// The programs themselves are run in app/upkeep_test.cpp.
#include "db/postgres_tools.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;

// Puts settings and errors into one text, so that a single table can hold both kinds of case. The
// timeout is taken out, and the expected texts don't mention it.
std::string describe(const std::string& dsn) {
  auto connection = db::PgConnEnv(dsn);
  if (!connection) return connection.error().Text;
  connection->Environment.erase("PGCONNECT_TIMEOUT");
  std::string text;
  for (const auto& [name, value] : connection->Environment) text += name + "=" + value + " ";
  return text;
}

TEST(PostgresToolsTest, ConnectLikeThePanel) {
  // Percent codes are decoded, blanks around the DSN and the brackets of an IPv6 address dropped.
  // "://" inside a password doesn't make a URL of the DSN. Two hosts ask for a read-write server
  // unless the DSN says otherwise, and a URL without ports gives "," for them, one empty port per
  // host. The texts are compared whole, so an error can't repeat the password.
  const std::pair<const char*, const char*> cases[] = {
      {" postgresql://ann:p%40ss@[::1]:6543/my%20db?sslmode=require ",
       "PGDATABASE=my db PGHOST=::1 PGPASSWORD=p@ss PGPORT=6543 PGSSLMODE=require PGUSER=ann "},
      {"postgres:///panel?host=/run/pg", "PGDATABASE=panel PGHOST=/run/pg "},
      {"host=db dbname=panel password='a://b'", "PGDATABASE=panel PGHOST=db PGPASSWORD=a://b "},
      {"postgres://one,two/panel",
       "PGDATABASE=panel PGHOST=one,two PGPORT=, PGTARGETSESSIONATTRS=read-write "},
      {"host=one,two dbname=panel target_session_attrs=any",
       "PGDATABASE=panel PGHOST=one,two PGTARGETSESSIONATTRS=any "},
      {"postgres://db/", "PostgreSQL DSN is missing a database name"},
      {"mysql://ann:secret@db/panel", R"(unsupported DSN scheme "mysql")"},
      {"postgres://ann:secret%zz@db/panel", "the DSN does not read"},
  };
  for (const auto& [dsn, expected] : cases) EXPECT_EQ(describe(dsn), expected);
}

TEST(PostgresToolsTest, AnArchiveThatIsTooNewNamesTheRemedy) {
  // Builds the message that pg_restore prints for an archive format it doesn't know.
  const auto explain = [](const char* format, const char* version) {
    const auto errors = fmt::format("pg_restore: error: unsupported version ({}) in file header", format);
    return db::PgRestoreReadFailureError(errors, version).Text;
  };
  EXPECT_THAT(explain("1.16", "15.8"),
              HasSubstr("PostgreSQL 17 or newer, but the server's pg_restore is version "
                        "15.8 and cannot read it; run 'tolvi pgclient 17'"));
  // A format that isn't known to belong to a release gives no number to recommend, and an empty
  // version is told as unknown.
  EXPECT_THAT(explain("1.99", ""), HasSubstr("newer pg_dump than the server's pg_restore (version unknown)"));
}

}  // namespace
