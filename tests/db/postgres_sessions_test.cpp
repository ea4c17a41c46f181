/*
 * Checks that db::FreeTables names the program that holds a table, even when a role without
 * special rights asks. One connection makes a role with its own schema, a second logs in as that
 * role and creates a table, and a third locks that table. FreeTables has to fail while the lock is
 * held and succeed once that transaction is over.
 */
#include "db/postgres_sessions.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "db/database.h"

namespace {

// As for a panel whose role may see no more than its own sessions.
TEST(PostgresSessionsTest, WhoeverUsesTheTablesIsNamedWhateverHisRole) {
  const char* dsn = std::getenv("TEST_POSTGRES_DSN");
  if (!dsn) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
  const std::string name = fmt::format("sessions_{}", getpid());
  db::Database server(db::Postgres(dsn));
  ASSERT_TRUE(server.Execute(fmt::format("CREATE ROLE {} LOGIN", name)));
  ASSERT_TRUE(server.Execute(fmt::format("CREATE SCHEMA {0} AUTHORIZATION {0}", name)));
  db::Database panel(db::Postgres(fmt::format("{0} user={1} options=-csearch_path={1}", dsn, name)));
  ASSERT_TRUE(panel.Execute("CREATE TABLE users(id BIGINT)"));

  db::Database backup(db::Postgres(fmt::format("{} application_name=pg_dump", dsn)));
  EXPECT_TRUE(backup.Transaction([&](db::Handle& transaction) -> Result<void> {
    // ACCESS SHARE is the weakest table lock, the one that a plain SELECT takes.
    TRY(transaction.Execute(fmt::format("LOCK TABLE {}.users IN ACCESS SHARE MODE", name)));
    const auto freed = db::FreeTables(panel);
    EXPECT_THAT(freed ? "" : freed.error().Text, testing::HasSubstr("in use by pg_dump (process "));
    return {};
  }));
  EXPECT_TRUE(db::FreeTables(panel));
  ASSERT_TRUE(panel.Close());
  // PostgreSQL refuses to drop a role that still owns something, so its schema and table go first.
  EXPECT_TRUE(server.Execute(fmt::format("DROP OWNED BY {} CASCADE", name)));
  EXPECT_TRUE(server.Execute(fmt::format("DROP ROLE {}", name)));
}

}  // namespace
