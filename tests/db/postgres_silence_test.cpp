// What becomes of statements while a PostgreSQL server is silent, busy or locked by somebody else.
#include <gmock/gmock.h>

#include "base/threads/context.h"
#include "db/database.h"
#include "db/handle.h"
#include "support/postgres_relay.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

bool failedUnreached(const auto& result) { return !result && result.error().Is(db::Unreachable); }

class PostgresSilenceTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!std::getenv("TEST_POSTGRES_DSN")) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
    Relay.emplace();
    Dsn = std::getenv("TEST_POSTGRES_DSN");
    Database.emplace(db::Postgres(Relay->Through(Dsn)));
    ASSERT_TRUE(Database->Execute("SELECT 1"));
  }

  bool IsUnreachable() { return failedUnreached(Database->Execute("SELECT 1")); }

  std::string Dsn;
  std::optional<test::PostgresRelay> Relay;
  std::optional<db::Database> Database;
};

TEST_F(PostgresSilenceTest, EveryoneIsToldAndServedAgainAfterwards) {
  std::vector<std::jthread> threads;
  const auto committed = Database->Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(transaction.Execute("SELECT 1"));
    Relay->FallSilent();
    // More than there are connections.
    for (int i = 0; i < 60; ++i) threads.emplace_back([&] { EXPECT_TRUE(IsUnreachable()); });
    EXPECT_TRUE(failedUnreached(transaction.Execute("SELECT 1")));
    return {};
  });
  EXPECT_FALSE(committed);
  threads.clear();

  const auto begun = std::chrono::steady_clock::now();
  for (int i = 0; i < 100; ++i) EXPECT_TRUE(IsUnreachable());
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 1s) << "they all wait";

  Relay->Speak();
  const Context patience = Context().WithTimeout(20s);
  while (IsUnreachable()) ASSERT_TRUE(patience.Sleep(5ms));
  EXPECT_TRUE(Database->Execute("SELECT 1"));
}

TEST_F(PostgresSilenceTest, AStatementMayTakeLongAsLongAsTheServerAnswersOthers) {
  EXPECT_TRUE(Database->Execute("SELECT pg_sleep(3)"));
}

TEST_F(PostgresSilenceTest, OneProcessThatHangsEndsOneStatement) {
  Database->EndWaits();  // or it would take 10 s
  Relay->Strand();
  std::atomic<int> unreached = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i) threads.emplace_back([&] { unreached += IsUnreachable(); });
  threads.clear();
  EXPECT_EQ(unreached, 1);
}

// The panel may send a statement just when the server ends.
TEST_F(PostgresSilenceTest, AConnectionThatEndsUnderAQuestionIsReplaced) {
  Relay->HangUp();
  EXPECT_EQ(Database->Query<int>("SELECT 7").value(), std::vector{7});
  Relay->HangUp();
  EXPECT_TRUE(Database->Transaction([](db::Handle&) { return Result<void>(); }));
  Relay->HangUp();
  EXPECT_TRUE(Database->Transaction([](db::Handle& transaction) -> Result<void> {
    TRY(transaction.Execute("CREATE TEMPORARY TABLE made_once()"));
    return db::Send(transaction, "DROP TABLE made_once");
  }));
  Relay->HangUp();
  EXPECT_TRUE(failedUnreached(Database->Execute("CREATE TABLE made_twice()"))) << "it may have been done";
}

TEST_F(PostgresSilenceTest, ALockOfAnotherProgramEndsTheWaitAndIsNamed) {
  db::Database other(db::Postgres(Dsn + " application_name=forgotten"));
  ASSERT_TRUE(other.Execute("CREATE TABLE locked(value BIGINT)"));
  Database->EndWaits();  // or it would take 10 s
  EXPECT_TRUE(other.Transaction([&](db::Handle& transaction) -> Result<void> {
    TRY(transaction.Execute("LOCK TABLE locked"));
    const auto waited = Database->Execute("INSERT INTO locked VALUES(1)");
    if (waited) return Fail("the lock held up nobody");
    EXPECT_THAT(waited.error().Text, HasSubstr("the database is locked by forgotten (process "));
    return {};
  }));
  EXPECT_TRUE(Database->Execute("INSERT INTO locked VALUES(1)"));
  EXPECT_TRUE(other.Execute("DROP TABLE locked"));
}

}  // namespace
