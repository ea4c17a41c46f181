// What becomes of statements while a PostgreSQL server is silent, busy or locked by somebody else.
#include <filesystem>

#include <gmock/gmock.h>

#include "base/logging/logger.h"
#include "base/threads/context.h"
#include "db/database.h"
#include "db/handle.h"
#include "db/postgres_sessions.h"
#include "support/postgres_pooler.h"
#include "support/postgres_relay.h"
#include "support/warnings.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// False for a success and also for a failure of another kind, so a test can't take some other
// error for a lost server.
bool failedUnreached(const auto& result) { return !result && result.error().Is(db::Unreachable); }

class PostgresSilenceTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!std::getenv("TEST_POSTGRES_DSN")) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
    Relay.emplace();
    Dsn = std::getenv("TEST_POSTGRES_DSN");
    Database.emplace(db::Postgres(Relay->Through(Dsn)));
    // Shows that the way through the relay works before a test disturbs it.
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
    // The transaction has already run a statement, so the silence meets it halfway while the
    // threads below compete for connections.
    Relay->FallSilent();
    // More than there are connections.
    for (int i = 0; i < 60; ++i) threads.emplace_back([&] { EXPECT_TRUE(IsUnreachable()); });
    EXPECT_TRUE(failedUnreached(transaction.Execute("SELECT 1")));
    // The lambda reports success although its last statement failed, so it is Transaction itself
    // that has to report the failure.
    return {};
  });
  EXPECT_FALSE(committed);
  threads.clear();

  const auto begun = std::chrono::steady_clock::now();
  // 100 statements in less than 30 s leave 0.3 s for each on average. If each one waited even a
  // second for the silent server, this would take 100 s.
  for (int i = 0; i < 100; ++i) EXPECT_TRUE(IsUnreachable());
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 30s) << "they all wait";

  Relay->Speak();
  // Recovery may take a moment, so this polls. Sleep returns false once the 20 s are over, which
  // ends the test instead of looping for ever.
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
  // IsUnreachable adds 1 or 0, so the sum is the number of statements that failed. The other two
  // have to be answered although one process hangs.
  for (int i = 0; i < 3; ++i) threads.emplace_back([&] { unreached += IsUnreachable(); });
  threads.clear();
  EXPECT_EQ(unreached, 1);
}

// The panel may send a statement just when the server ends.
TEST_F(PostgresSilenceTest, AConnectionThatEndsUnderAQuestionIsReplaced) {
  // Each HangUp disturbs the connection anew for the statement after it. The SELECT and both
  // transactions have to succeed all the same, but the bare CREATE TABLE has to report the
  // failure, as a blind second try could meet the table that the first one made.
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
    // An insert that gets through makes the lambda fail, and with it the expectation around the
    // transaction. The error is read only after that.
    if (waited) return Fail("the lock held up nobody");
    EXPECT_THAT(waited.error().Text, HasSubstr("the database is locked by forgotten (process "));
    return {};
  }));
  // The lock went with the other transaction, so the same insert has to work now, on the same
  // Database whose waits were ended.
  EXPECT_TRUE(Database->Execute("INSERT INTO locked VALUES(1)"));
  EXPECT_TRUE(other.Execute("DROP TABLE locked"));
}

// The primary server is reached by a link to its socket, and the standby is a pooler whose sessions only
// read.
TEST_F(PostgresSilenceTest, WhileOnlyAStandbyAnswersThatIsToldOnceAndSoIsTheEnd) {
  if (!test::PostgresPooler::IsInstalled()) GTEST_SKIP() << "needs pgbouncer";
  // PgBouncer runs connect_query on each server connection it opens, which makes these sessions
  // look like those of a standby.
  const test::PostgresPooler standby(Dsn + " connect_query='SET default_transaction_read_only = on'");
  const test::TemporaryFolder primary;
  const std::string both =
      fmt::format("{} host={},127.0.0.1 port=5432,{}", Dsn, primary.Path(), standby.Port);
  EXPECT_TRUE(db::Database(db::Postgres(db::ForReading(both))).Execute("SELECT 1")) << "it reads as well";
  db::Database database(db::Postgres(both));
  // Takes away the warnings so far, so that the check after the loop sees only those of this
  // outage.
  test::NewWarnings();
  const auto isServed = [&] {
    const auto answer = database.Execute("SELECT 1");
    return !logger::WarnIfFailed(answer, "a job");
  };
  // Up to about 150 failed attempts in 3 s may leave just one warning.
  for (const Context patience = Context().WithTimeout(3s); patience.Sleep(20ms);) EXPECT_FALSE(isServed());
  EXPECT_THAT(test::NewWarnings(), testing::ElementsAre(HasSubstr("session is read-only")));

  // Adding 5 skips "host=" and keeps the slash: "host=/run/pg user=x" becomes "/run/pg user=x",
  // which is then cut at the blank. The DSN has to name its socket folder this way.
  const std::string socket = Dsn.substr(Dsn.find("host=/") + 5);
  // libpq looks for a socket of this name, made from the port, in a host that is a folder. With
  // the link in place the primary server can be reached.
  std::filesystem::create_symlink(socket.substr(0, socket.find(' ')) + "/.s.PGSQL.5432",
                                  primary / ".s.PGSQL.5432");
  const Context patience = Context().WithTimeout(20s);
  while (!isServed()) ASSERT_TRUE(patience.Sleep(20ms));
  EXPECT_THAT(logger::GetLogs(1, "info"), testing::ElementsAre(HasSubstr("PostgreSQL answers again")));
}

}  // namespace
