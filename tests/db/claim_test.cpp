#include "db/claim.h"

#include <thread>

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "base/process/environment.h"
#include "db/database.h"
#include "support/postgres_pooler.h"

namespace {

using namespace std::chrono_literals;

class ClaimTest : public testing::Test {
 protected:
  void SetUp() override {
    const char* dsn = std::getenv("TEST_POSTGRES_DSN");
    if (!dsn) GTEST_SKIP() << "TEST_POSTGRES_DSN is not set";
    Database.emplace(db::Postgres(dsn));
    ASSERT_TRUE(Database->Execute("CREATE SCHEMA " + Schema));
    Variables.Set("TOLVI_DB_TYPE", "postgres");
    Variables.Set("TOLVI_DB_DSN",
                  fmt::format("{0} application_name={1} options=-csearch_path={1}", dsn, Schema));
  }
  void TearDown() override {
    if (Database) (void)Database->Execute("DROP SCHEMA " + Schema);
  }

  // As a restart of the server does.
  void CutConnections() {
    ASSERT_TRUE(Database->Execute(
        "SELECT pg_terminate_backend(pid, 20000) FROM pg_stat_activity WHERE application_name = ?", Schema));
  }

  bool IsTaken() {
    const auto claim = db::Claim::Take(Variables);
    return !claim && claim.error().Is(db::Taken);
  }

  // A panel claims its schema, and other tests run at the same time.
  const std::string Schema = fmt::format("claim_{}", getpid());
  std::optional<db::Database> Database;
  Environment Variables;
};

TEST_F(ClaimTest, DoesNotKeepPostgresFromRemovingDeadRows) {
  const db::Claim claim = db::Claim::Take(Variables).value();
  const auto snapshots = Database->Query<bool>(
      "SELECT backend_xmin IS NOT NULL FROM pg_stat_activity WHERE application_name = ?", Schema);
  EXPECT_EQ(snapshots.value(), std::vector{false});
}

TEST_F(ClaimTest, IsTakenAgainAfterTheServerHasRestarted) {
  db::Claim claim = db::Claim::Take(Variables).value();
  EXPECT_TRUE(claim.Keep());
  CutConnections();
  EXPECT_TRUE(claim.Keep());
  EXPECT_TRUE(IsTaken());

  CutConnections();
  {
    const db::Claim faster = db::Claim::Take(Variables).value();
    const auto kept = claim.Keep();
    ASSERT_FALSE(kept);
    EXPECT_TRUE(kept.error().Is(db::Taken)) << kept.error().Text;
  }
  EXPECT_TRUE(claim.Keep());
}

// As when the panel of an old server is started again and again.
TEST_F(ClaimTest, WhoeverWasRefusedComesAfterTheOneThatHadIt) {
  {
    db::Claim claim = db::Claim::Take(Variables).value();
    const std::jthread keeper([&](const std::stop_token& stop) {
      const Context context = Context().WithCancel();
      const std::stop_callback end(stop, [&] { context.Cancel(); });
      while (claim.Watch(context)) std::ignore = claim.Keep();
    });
    for (int i = 0; i < 5; ++i) {
      CutConnections();
      const auto refused = db::Claim::Take(Variables, 10s);
      ASSERT_FALSE(refused);
      EXPECT_TRUE(refused.error().Is(db::Taken)) << refused.error().Text;
    }
  }
  EXPECT_TRUE(db::Claim::Take(Variables, 1s)) << "it has ended for good";
}

TEST_F(ClaimTest, APoolerCanStopAtAnyTimeAndNobodyGetsInBetween) {
  if (!test::PostgresPooler::IsInstalled()) GTEST_SKIP() << "needs pgbouncer";
  test::PostgresPooler pooler(Variables.Get("TOLVI_DB_DSN"));
  const Environment pooled{{{"TOLVI_DB_TYPE", "postgres"}, {"TOLVI_DB_DSN", pooler.Dsn()}}};
  db::Claim claim = db::Claim::Take(pooled).value();
  {
    std::jthread rival([this](const std::stop_token& stop) {
      while (!stop.stop_requested()) EXPECT_TRUE(IsTaken());
    });
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(claim.Keep());
  }
  EXPECT_TRUE(pooler.Stop([&] { std::ignore = claim.Keep(); })) << "it waits for the claim's transaction";
}

}  // namespace
