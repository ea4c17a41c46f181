// Statements behind a pooler, which gives each transaction another session of the server.
#include "support/postgres_pooler.h"

#include <gmock/gmock.h>

#include "db/database.h"
#include "db/postgres_sessions.h"

namespace {

class PostgresPoolerTest : public testing::Test {
 protected:
  // A skip returns from SetUp before anything is emplaced, and googletest then leaves out the test
  // body, so the tests may dereference the optionals unchecked.
  void SetUp() override {
    if (!std::getenv("TEST_POSTGRES_DSN")) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
    if (!test::PostgresPooler::IsInstalled()) GTEST_SKIP() << "needs pgbouncer";
    Dsn = std::getenv("TEST_POSTGRES_DSN");
    Pooler.emplace(Dsn, 3);
    Database.emplace(db::Postgres(Pooler->Dsn()));
  }

  std::string Dsn;
  std::optional<test::PostgresPooler> Pooler;
  // Declared after Pooler and so destroyed before it, while the pooler it talks to is still there.
  std::optional<db::Database> Database;
};

TEST_F(PostgresPoolerTest, EachStatementIsTheOneThatWasAskedFor) {
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 10; ++thread)
    threads.emplace_back([&, thread] {
      for (int i = 0; i < 50; ++i) {
        // Ten threads with five numbers each make 50 different texts, and a thread returns to each
        // of its own ten times: thread 3 at i = 7 gets 2 * 10 + 3 = 23. The number is part of the
        // SQL text, so a statement mixed up with another thread's gives a wrong sum.
        const int number = i % 5 * 10 + thread;
        const std::string sql = fmt::format("SELECT {} + ?::int", number);
        EXPECT_EQ(Database->Query<int>(sql, 1).value(), std::vector{number + 1});
        EXPECT_TRUE(Database->Transaction([&](db::Handle& transaction) -> Result<void> {
          EXPECT_EQ(TRY(transaction.Query<int>(sql, 2)), std::vector{number + 2});
          return {};
        }));
      }
    });
  // Destroying a jthread joins it, so the statements are over before the checks below.
  threads.clear();
  EXPECT_TRUE(db::IsPooled(Pooler->Dsn()).value());
  EXPECT_FALSE(db::IsPooled(Dsn).value());
}

TEST_F(PostgresPoolerTest, ALockOfAnotherProgramIsNamed) {
  db::Database other(db::Postgres(Dsn + " application_name=forgotten"));
  const std::string table = fmt::format("pooled_{}", getpid());
  ASSERT_TRUE(other.Execute("CREATE TABLE " + table + "(value BIGINT)"));
  ASSERT_TRUE(Database->Execute("SELECT 1"));
  Database->EndWaits();  // or it would take 10 s
  EXPECT_TRUE(other.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(transaction.Execute("LOCK TABLE " + table));
    // This has to run inside the other program's transaction, since PostgreSQL holds a table lock
    // until the transaction ends.
    const auto waited = Database->Execute("INSERT INTO " + table + " VALUES(?)", 1);
    EXPECT_THAT(waited ? "" : waited.error().Text, testing::HasSubstr("locked by forgotten (process "));
    return {};
  }));
  EXPECT_TRUE(other.Execute("DROP TABLE " + table));
}

}  // namespace
